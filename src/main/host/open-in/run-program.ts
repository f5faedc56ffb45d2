import { spawn } from 'node:child_process'
import { win32 } from 'node:path'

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
  platform?: NodeJS.Platform
}

/**
 * Starts a program that may outlive this one, and is never killed by it. Resolves when the program has succeeded or is
 * still running after a while, and fails when it has failed.
 */
export function startProgram(
  command: string,
  args: string[],
  { cwd, env, name = command, platform = process.platform }: StartOptions = {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, {
      cwd,
      env: { ...buildExternalToolEnv(), ...env },
      // On Windows, a detached program has a console window of its own. Others outlive this one there too.
      detached: platform !== 'win32',
      windowsHide: true,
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

/** Passes a path to cmd.exe in a variable, since no quoting would be safe there. */
const PATH_VARIABLE = 'TOLVAN_OPEN_PATH'
export const PATH_FOR_CMD = `"%${PATH_VARIABLE}%"`

/** Runs a line in cmd.exe in which `PATH_FOR_CMD` stands for the path. Explorer knows no paths with "/". */
export function startCmdLine(line: string, path: string, options: Pick<StartOptions, 'cwd' | 'name'>): Promise<void> {
  const env = { [PATH_VARIABLE]: win32.normalize(path) }
  return startProgram('cmd.exe', ['/d', '/s', '/c', `"${line}"`], { ...options, env, platform: 'win32' })
}
