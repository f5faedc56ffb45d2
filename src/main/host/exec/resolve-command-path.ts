import { existsSync } from 'node:fs'

import { ExecError, type IExecutionContext } from './types.ts'
import { findWindowsProgram } from './windows-program.ts'

const WHICH_TIMEOUT_MS = 5000

/** The path of a program on a machine, or undefined if it is not installed. Fails when the machine does not answer. */
export async function resolveCommandPath(command: string, ctx: IExecutionContext): Promise<string | undefined> {
  if (ctx.supportsLocalSpawn && process.platform === 'win32') {
    return findWindowsProgram({ command, cwd: ctx.root ?? '', env: process.env, fileExists: existsSync })
  }
  try {
    const question = command.startsWith('~/') ? ['sh', '-c', 'which ~/"$0"', command.slice(2)] : ['which', command]
    const { stdout } = await ctx.exec(question[0]!, question.slice(1), { timeout: WHICH_TIMEOUT_MS })
    return stdout.split('\n')[0]?.trim() || undefined
  } catch (error) {
    // Without an answer in time, nobody knows.
    if (error instanceof ExecError && !error.killed) return undefined
    throw error
  }
}
