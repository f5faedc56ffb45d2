import type { Client, ClientChannel, PseudoTtyOptions } from 'ssh2'

import { SshConnectionError, SshTimeoutError } from './errors.ts'
import { MarkedText } from './marked-text.ts'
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
/**
 * As on this machine, programs that a command has left running may keep its output open, and are waited for only this
 * long.
 */
const LEFT_RUNNING_MS = 1000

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
  /** Follows on both streams when the command has ended. */
  endMark?: string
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

/** Runs one command to its end. When the connection is lost meanwhile it fails, as nobody knows how it ended. */
export async function runRemoteCommand(
  client: Client,
  open: () => Promise<ClientChannel | undefined>,
  { input = '', mark, endMark }: Input,
  { timeout, maxBuffer = MAX_OUTPUT, signal, onStdout }: RemoteRunOptions = {},
): Promise<RemoteResult> {
  signal?.throwIfAborted()
  const stdout = new MarkedText(mark, endMark)
  const stderr = new MarkedText(mark, endMark)
  const said = () => ({
    stdout: stdout.hasBegun && !onStdout ? stdout.text : '',
    // If the command has not started, the output of the login files may tell why.
    stderr: stderr.text,
    hasBegun: stdout.hasBegun,
  })

  const interruption = new AbortController()
  const lose = () => interruption.abort(new SshConnectionError('The SSH connection was lost before the command ended'))
  const cancel = () => interruption.abort(signal?.reason)
  const expire = () => interruption.abort(new RemoteCommandTimeoutError(timeout ?? 0, said()))
  const checkLength = ({ text }: MarkedText) => {
    if (text.length > maxBuffer) interruption.abort(new RemoteCommandOutputError(said()))
  }
  const timer = timeout === undefined ? undefined : setTimeout(expire, timeout)
  const stopWatching = () => {
    clearTimeout(timer)
    client.off('close', lose)
    signal?.removeEventListener('abort', cancel)
  }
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
        let status: [code: number | null, endedBy?: string] | undefined
        let leftRunning: NodeJS.Timeout | undefined
        const end = (code?: number | null, endedBy?: string) => {
          clearTimeout(leftRunning)
          resolve({ ...said(), exitCode: code ?? undefined, signal: endedBy })
        }
        // On a slow connection, output can arrive long after the status.
        const checkEnd = () => {
          if (!status || !stdout.hasEnded || !stderr.hasEnded || leftRunning) return
          // It is too late to cancel the command: a commit is done, for example.
          stopWatching()
          leftRunning = setTimeout(() => {
            end(...status!)
            // The programs would end with their next line if their output were closed.
            for (const stream of [channel, channel.stderr]) stream.removeAllListeners('data').resume()
          }, LEFT_RUNNING_MS)
        }
        channel.stderr.setEncoding('utf8').on('data', (chunk: string) => {
          // A host can go on sending after it was told to stop.
          if (interruption.signal.aborted) return
          stderr.add(chunk)
          checkLength(stderr)
          checkEnd()
        })
        channel.setEncoding('utf8').on('data', (chunk: string) => {
          if (interruption.signal.aborted) return
          stdout.add(chunk)
          // What the login files print before the command begins is no smaller a danger.
          if (!onStdout || !stdout.hasBegun) checkLength(stdout)
          checkEnd()
          if (!onStdout || !stdout.hasBegun) return
          const { text } = stdout
          stdout.text = ''
          try {
            if (text === '' || onStdout(text) !== false) return
            resolve(said())
          } catch (error) {
            reject(error)
          }
          stop()
        })
        channel.on('error', reject)
        channel.on('close', end)
        channel.on('exit', (...args: NonNullable<typeof status>) => {
          status = args
          checkEnd()
        })
        // A short command may be done already.
        if (channel.writable) channel.write(input)
      }
      interruption.signal.addEventListener('abort', () => reject(interruption.signal.reason))
      run().catch(reject)
    })
  } finally {
    stopWatching()
  }
}
