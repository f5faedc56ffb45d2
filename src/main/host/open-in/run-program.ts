import { spawn } from 'node:child_process'

import { buildExternalToolEnv } from '../shell-env/index.ts'

/** A program that still runs after this time has opened its window; many stay until that is closed. */
const OPENED_MS = 3000
/** How a shell says that it has not found a program. */
const NOT_FOUND = 127

interface StartOptions {
  cwd?: string
  env?: Record<string, string>
  /** The name of the program for messages, if `command` is only the shell that starts it. */
  name?: string
}

/**
 * Starts a program that may outlive this one, and is never killed by it. Resolves when the program has succeeded or is
 * still running after a while, and fails when it has failed.
 */
export function startProgram(
  command: string,
  args: string[],
  { cwd, env, name = command }: StartOptions = {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, {
      cwd,
      env: { ...buildExternalToolEnv(), ...env },
      detached: true,
      stdio: 'ignore',
      // The lines for cmd.exe are quoted already.
      windowsVerbatimArguments: true,
    })
    const timer = setTimeout(resolve, OPENED_MS)
    child.unref()
    child.on('error', error => {
      clearTimeout(timer)
      reject('code' in error && error.code === 'ENOENT' ? new Error(`${name} is not installed`) : error)
    })
    child.on('exit', (code, signal) => {
      clearTimeout(timer)
      if (code === 0) resolve()
      else if (code === NOT_FOUND) reject(new Error(`${name} is not installed`))
      else reject(new Error(`${name} ended with ${signal ?? `status ${code}`}`))
    })
  })
}

/** Tries one after the other until one works; fails with the last one's failure. */
export async function firstThatWorks(attempts: (() => Promise<void>)[], nothing: string): Promise<void> {
  let last: unknown = new Error(nothing)
  for (const attempt of attempts) {
    try {
      await attempt()
      return
    } catch (error) {
      last = error
    }
  }
  throw last
}
