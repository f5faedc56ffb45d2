import { spawn, type ChildProcess, type ChildProcessWithoutNullStreams } from 'node:child_process'

import {
  GIT_EXECUTABLE,
  READING_GIT_OPTIONS,
  type ExecOptions,
  type ExecResult,
  type IExecutionContext,
} from '../../host/exec/index.ts'

/** Runs git with these arguments in one working copy. A failed command throws an `ExecError`. */
export type GitRunner = (args: string[], options?: ExecOptions) => Promise<ExecResult>

const ENVIRONMENT = {
  // Counts and kinds of failure are read from git's own words.
  LANGUAGE: 'en',
  // Nobody sits at a terminal here: a missing password has to be a failure, not a question.
  GIT_TERMINAL_PROMPT: '0',
}

export function createGitRunner(ctx: IExecutionContext): GitRunner {
  return (args, options) => ctx.exec('git', args, { ...options, env: { ...ENVIRONMENT, ...options?.env } })
}

/** For what nobody has asked for: it opens no window either in which somebody has to type a password. */
export function unattended(git: GitRunner): GitRunner {
  return (args, options) => git(args, { ...options, env: { ...options?.env, GIT_ASKPASS: '' } })
}

/**
 * Starts git itself, to read where its output is bytes or where it has to be spoken to. Like every git here it has no terminal,
 * at which it could ask for a password when it has to fetch what is missing.
 */
export function startGit(folder: string | undefined, args: string[]): ChildProcessWithoutNullStreams {
  const child = spawn(GIT_EXECUTABLE, [...READING_GIT_OPTIONS, ...args], {
    cwd: folder || undefined,
    env: { ...process.env, ...ENVIRONMENT },
    detached: process.platform !== 'win32',
    windowsHide: true,
  })
  if ('stdout' in child) return child
  // The program has as many files open as the system allows it, so there was none left for git's output.
  ;(child as ChildProcess).on('error', () => undefined)
  throw new Error('Could not start git: too many open files')
}

/** One of git's settings, whoever made it; empty where there is none. */
export async function readSetting(git: GitRunner, key: string): Promise<string> {
  const { stdout } = await git(['config', '--get', key]).catch(() => ({ stdout: '' }))
  return stdout.trim()
}

/** Checks a revision that came from outside, which git would take for an option. */
export function asRevision(text: string): string {
  if (text.startsWith('-')) throw new Error(`Not a revision: ${text}`)
  return text
}

/** The items of a listing made with `-z`. */
export function splitNul(text: string): string[] {
  return text.split('\0').filter(item => item !== '')
}

/**
 * A Windows command line holds 32,767 characters. An SSH host gets the whole line as one argument, which may
 * have 128 KiB once every path is quoted.
 */
const MAX_PATHS_BYTES = process.platform === 'win32' ? 24_000 : 96_000
/** The blank and the quotes around a path, which are themselves quoted for the host's login shell. */
const QUOTES_BYTES = 9

/** Splits a list of paths into as many as one command takes. */
export function inBatches(paths: readonly string[]): string[][] {
  const batches: string[][] = []
  let room = 0
  for (const path of paths) {
    const bytes = Buffer.byteLength(path) + QUOTES_BYTES
    if (bytes > room) {
      batches.push([])
      room = MAX_PATHS_BYTES
    }
    batches.at(-1)?.push(path)
    room -= bytes
  }
  return batches
}

/** Takes every path as it is: "app/[id]/page.tsx" is one file and no pattern. */
export const LITERAL = ['--literal-pathspecs']

/** Runs a command on paths, as often as their number asks for; never without any. Returns what it printed. */
export async function onPaths(git: GitRunner, command: string[], paths: string[]): Promise<string> {
  let printed = ''
  for (const batch of inBatches(paths)) {
    const { stdout } = await git([...LITERAL, ...command, '--', ...batch])
    printed += stdout
  }
  return printed
}
