import { createInterface } from 'node:readline/promises'

import { findBrowser, isUbuntu } from '../src/shell/index.ts'
import { has, installWithApt } from './system-programs.mjs'

/** The packages of the system with programs that Tolvan needs and that are missing here. */
export function findMissingPackages(env = process.env): string[] {
  const missing = env.GIT_PATH || has('git') ? [] : ['git']
  // On Ubuntu, this package only installs a snap.
  if (!env.TOLVAN_BROWSER && !findBrowser(env) && !isUbuntu()) missing.push('chromium')
  return missing
}

/** Installs git and the browser if they are missing, after a question unless root starts the program. */
export async function installMissingPrograms(): Promise<void> {
  if (process.platform !== 'linux' || !has('apt-get')) return
  const packages = findMissingPackages()
  const withSudo = process.getuid?.() !== 0
  if (packages.length === 0 || (withSudo && !(await isAllowed(packages)))) return
  console.log(`Installing ${packages.join(' and ')}…`)
  installWithApt(packages, { withSudo })
}

async function isAllowed(packages: string[]): Promise<boolean> {
  if (!process.stdin.isTTY || !process.stdout.isTTY || !has('sudo')) return false
  const terminal = createInterface({ input: process.stdin, output: process.stdout })
  const question = `Tolvan needs ${packages.join(' and ')}. Install with "sudo apt-get install ${packages.join(' ')}"? [Y/n] `
  // Ctrl+C and Ctrl+D close the terminal without an answer.
  const closed = new Promise<string>(resolve => terminal.once('close', () => resolve('no')))
  const answer = await Promise.race([terminal.question(question), closed])
  terminal.close()
  return /^\s*(y|yes)?\s*$/i.test(answer)
}
