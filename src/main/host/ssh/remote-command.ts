import type { Client, ClientChannel, PseudoTtyOptions } from 'ssh2'

import { SshConnectionError, SshTimeoutError } from './errors.ts'
import type { Session } from './sessions.ts'

export interface RemoteRunOptions {
  /** Milliseconds after which the command is ended and the call fails; none means no limit. */
  timeout?: number
  /** Characters of output that are accepted, by default 64 million; beyond it the command is ended and the call fails. */
  maxBuffer?: number
  signal?: AbortSignal
  /** Gets the output as it arrives, which is then missing in the result. Returning `false` ends the command. */
  onStdout?: (chunk: string) => boolean | void
}

/** More would use up the program's memory, and the host decides how much it sends. */
const MAX_OUTPUT = 64_000_000

export interface RemoteResult {
  stdout: string
  stderr: string
  /** Absent when a signal ended the command, and when the host did not send it. */
  exitCode?: number
  /** The signal that ended the command, such as "SIGKILL". */
  signal?: string
  /** False if the shell ended before it began with the command. */
  hasBegun: boolean
}

interface Input {
  /** Is written to the command's standard input as soon as it is open. */
  input?: string
  /** The command's own output starts after this text, on both streams. */
  mark?: string
}

export class RemoteCommandTimeoutError extends SshTimeoutError {
  /** The output until then. */
  readonly partial: RemoteResult

  constructor(timeout: number, partial: RemoteResult) {
    super(`Remote command timed out after ${timeout}ms`)
    this.partial = partial
  }
}

export class RemoteCommandOutputError extends Error {
  /** The accepted output, and a little more. */
  readonly partial: RemoteResult

  constructor(partial: RemoteResult) {
    super('The host sent too much output')
    this.partial = partial
  }
}

/** Starts a command line on the host. Its session is in use until the program has ended. */
export function openRemoteCommand(
  { client, hold }: Session,
  line: string,
  pty?: PseudoTtyOptions,
): Promise<ClientChannel> {
  const opening = new Promise<ClientChannel>((resolve, reject) =>
    client.exec(line, pty ? { pty } : {}, (error, channel) => (error ? reject(error) : resolve(channel))),
  )
  return hold(opening)
}

export function endRemoteCommand(channel: ClientChannel): void {
  // OpenSSH forwards the signal, but not to commands of root. Those end when they next write or read.
  channel.signal('TERM')
  channel.close()
}

/** The text after the mark, or undefined if the mark has not arrived yet. */
function behind(mark: string | undefined, text: string): string | undefined {
  if (mark === undefined) return text
  const start = text.indexOf(mark)
  return start === -1 ? undefined : text.slice(start + mark.length)
}

/** Runs one command to its end. When the connection is lost meanwhile it fails, as nobody knows how it ended. */
export async function runRemoteCommand(
  client: Client,
  open: () => Promise<ClientChannel | undefined>,
  { input = '', mark }: Input,
  { timeout, maxBuffer = MAX_OUTPUT, signal, onStdout }: RemoteRunOptions = {},
): Promise<RemoteResult> {
  signal?.throwIfAborted()
  let stdout = ''
  let stderr = ''
  /** Whether `onStdout` gets the output from now on. */
  let isStreaming = false
  const said = () => ({
    stdout: onStdout ? '' : (behind(mark, stdout) ?? ''),
    // If the command has not started, the output of the login files may tell why.
    stderr: behind(mark, stderr) ?? stderr,
    hasBegun: isStreaming || behind(mark, stdout) !== undefined,
  })

  const interruption = new AbortController()
  const lose = () => interruption.abort(new SshConnectionError('The SSH connection was lost before the command ended'))
  const cancel = () => interruption.abort(signal?.reason)
  const expire = () => interruption.abort(new RemoteCommandTimeoutError(timeout ?? 0, said()))
  const checkLength = ({ length }: string) => {
    if (length > maxBuffer) interruption.abort(new RemoteCommandOutputError(said()))
  }
  const timer = timeout === undefined ? undefined : setTimeout(expire, timeout)
  client.once('close', lose)
  signal?.addEventListener('abort', cancel)

  try {
    return await new Promise<RemoteResult>((resolve, reject) => {
      const run = async () => {
        const channel = await open()
        if (!channel) {
          resolve(said())
          return
        }
        const stop = () => endRemoteCommand(channel)
        if (interruption.signal.aborted) {
          channel.resume()
          stop()
          return
        }
        interruption.signal.addEventListener('abort', stop)
        channel.stderr.setEncoding('utf8').on('data', (chunk: string) => {
          // A host can go on sending after it was told to stop.
          if (interruption.signal.aborted) return
          stderr += chunk
          checkLength(stderr)
        })
        channel.setEncoding('utf8').on('data', (chunk: string) => {
          if (interruption.signal.aborted) return
          stdout += chunk
          if (!onStdout) {
            checkLength(stdout)
            return
          }
          const text = isStreaming ? stdout : behind(mark, stdout)
          if (text === undefined) {
            // What the login files print before the command begins is no smaller a danger.
            checkLength(stdout)
            return
          }
          isStreaming = true
          stdout = ''
          try {
            if (text === '' || onStdout(text) !== false) return
            resolve(said())
          } catch (error) {
            reject(error)
          }
          stop()
        })
        channel.on('error', reject)
        channel.on('close', (code: number | null | undefined, endedBy?: string) =>
          resolve({ ...said(), exitCode: code ?? undefined, signal: endedBy }),
        )
        // A short command may be done already.
        if (channel.writable) channel.write(input)
      }
      interruption.signal.addEventListener('abort', () => reject(interruption.signal.reason))
      run().catch(reject)
    })
  } finally {
    clearTimeout(timer)
    client.off('close', lose)
    signal?.removeEventListener('abort', cancel)
  }
}
