import type { Client, ClientChannel } from 'ssh2'

import { CAPTURE_TIMEOUT_MS, RENEWAL_TIMEOUT_MS } from '../shell-env/index.ts'
import { SshConnectionError } from './errors.ts'
import { endRemoteCommand, openRemoteCommand } from './remote-command.ts'
import {
  buildWaitingShellLine,
  MARK,
  startsPlain,
  TERMINAL,
  type RemoteShellProfile,
  type ShellUse,
} from './remote-shell.ts'
import { afterAnswer, type Session } from './sessions.ts'

/** How long shells then start without the login files. These may also have been slow only once. */
const PLAIN_MS = 10 * 60_000
/** Bytes of what login files have printed last that a terminal shows. */
const MAX_LOGIN_OUTPUT = 100_000
/** Login files that have printed more bytes than this go on for ever. */
const ENDLESS = 10_000_000

/**
 * Opens a shell that reads its input now. Until then, another program could get that, since some login files join the
 * person's tmux or start another shell. Returns undefined if they do. The next shell then starts without them.
 */
export async function openShell(
  session: Session,
  profile: RemoteShellProfile,
  use: ShellUse,
  signal?: AbortSignal,
): Promise<ClientChannel | undefined> {
  const isPlain = startsPlain(profile, use)
  const line = buildWaitingShellLine(profile, use)
  const channel = await openRemoteCommand(session, line, use === 'terminal' ? TERMINAL : undefined)
  const timeout = profile.isWhole && !isPlain ? CAPTURE_TIMEOUT_MS : RENEWAL_TIMEOUT_MS
  const { isReading, said } = await untilReading(session.client, channel, timeout, signal)
  if (isReading) return channel
  endRemoteCommand(channel)
  channel.resume().stderr.resume()
  signal?.throwIfAborted()
  if (isPlain) throw new Error(said || 'This host starts no shell.')
  startPlain(profile, use)
  return undefined
}

export function startPlain({ plainUntil }: RemoteShellProfile, use: ShellUse): void {
  plainUntil[use] = performance.now() + PLAIN_MS
}

/** What the login files have printed can still be read afterwards, or is returned if they start no shell. */
function untilReading(
  client: Client,
  channel: ClientChannel,
  timeout: number,
  signal?: AbortSignal,
): Promise<{ isReading: boolean; said: string }> {
  return new Promise((resolve, reject) => {
    let printed = Buffer.alloc(0)
    let errors = ''
    let size = 0
    const read = () => {
      for (let part; (part = channel.read() as Buffer | null);) {
        size += part.length
        printed = Buffer.concat([printed, part]).subarray(-MAX_LOGIN_OUTPUT)
      }
      const end = printed.indexOf(MARK)
      if (end === -1) {
        if (size > ENDLESS) giveUp()
        return
      }
      finish(true)
      channel.unshift(Buffer.concat([printed.subarray(0, end), printed.subarray(end + MARK.length)]))
    }
    const readError = (part: Buffer) => (errors = (errors + part.toString()).slice(-MAX_LOGIN_OUTPUT))
    const finish = (isReading: boolean) => {
      clearTimeout(timer)
      client.off('close', lose)
      channel.off('readable', read).off('close', giveUp).stderr.off('data', readError)
      signal?.removeEventListener('abort', giveUp)
      resolve({ isReading, said: (errors || printed.toString()).trim().slice(-1000) })
    }
    const giveUp = () => finish(false)
    // The login files are not to blame for a connection that is silent or lost.
    const lose = () => {
      reject(new SshConnectionError('The SSH connection was lost before the shell had started'))
      giveUp()
    }
    const timer = setTimeout(() => afterAnswer(client, giveUp), timeout)
    client.on('close', lose)
    channel.on('readable', read).on('close', giveUp).stderr.on('data', readError)
    signal?.addEventListener('abort', giveUp)
    if (signal?.aborted) giveUp()
  })
}
