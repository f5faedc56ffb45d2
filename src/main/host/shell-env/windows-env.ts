import { execFile } from 'node:child_process'
import { win32 } from 'node:path'
import { promisify } from 'node:util'

import { powershellArgs } from '#shared/powershell.ts'

// Windows takes `Path` and `PATH` for the same variable, a copy of the environment does not.

type Env = NodeJS.ProcessEnv

export function getWindowsEnvKey(env: Env, key: string): string | undefined {
  if (Object.hasOwn(env, key)) return key
  return Object.keys(env).find(name => name.toLowerCase() === key.toLowerCase())
}

export function getWindowsEnvValue(env: Env, key: string): string | undefined {
  const name = getWindowsEnvKey(env, key)
  return name === undefined ? undefined : env[name]
}

export function getWindowsShell(env: Env): string {
  return getWindowsEnvValue(env, 'ComSpec') || 'C:\\Windows\\System32\\cmd.exe'
}

export function getWindowsPathEnvKey(env: Env): string {
  return getWindowsEnvKey(env, 'PATH') ?? 'PATH'
}

/** Returns whether the folder had to be added. */
export function prependWindowsPathEntry(env: Env, entry: string): boolean {
  const key = getWindowsPathEnvKey(env)
  const entries = (env[key] ?? '').split(';').filter(Boolean)
  if (entries.some(other => other.toLowerCase() === entry.toLowerCase())) return false
  env[key] = [entry, ...entries].join(';')
  return true
}

/** Where `npm install --global` puts programs; its installer does not always add it to the `PATH`. */
export function ensureWindowsNpmGlobalBinInPath(env: Env = process.env): string | undefined {
  const appData = getWindowsEnvValue(env, 'APPDATA')
  if (!appData) return undefined
  const folder = win32.join(appData, 'npm')
  return prependWindowsPathEntry(env, folder) ? folder : undefined
}

const PRINT_PATHS = `'User', 'Machine' | ForEach-Object { [Environment]::GetEnvironmentVariable('Path', $_) }`

/** The folders of the `PATH` that programs get which are started now, one list in each line. */
async function readPaths(): Promise<string> {
  return (await promisify(execFile)('powershell.exe', powershellArgs(PRINT_PATHS), { windowsHide: true })).stdout
}

/**
 * Installers add folders to the `PATH` of the system, of which running programs are not told. Returns whether there are
 * any.
 */
export async function addNewPathFolders(env: Env = process.env, read = readPaths): Promise<boolean> {
  const added = (await read()).split(/[;\r\n]+/).filter(Boolean)
  const key = getWindowsPathEnvKey(env)
  const folders = (env[key] ?? '').split(';').filter(Boolean)
  const known = new Set(folders.map(folder => folder.toLowerCase()))
  const missing = added.filter(folder => !known.has(folder.toLowerCase()))
  env[key] = [...folders, ...missing].join(';')
  return missing.length > 0
}

const NO_CURRENT_FOLDER = 'NoDefaultCurrentDirectoryInExePath'
/** Keeps Windows from looking for programs in the current folder first, where a stranger's branch can have them. */
export const ONLY_PATH_IS_SEARCHED = { [NO_CURRENT_FOLDER]: '1' }

let isAdded = false

export function searchOnlyPath(env: Env = process.env): void {
  if (getWindowsEnvKey(env, NO_CURRENT_FOLDER)) return
  Object.assign(env, ONLY_PATH_IS_SEARCHED)
  isAdded = true
}

/** The person's own terminals find programs as they do outside of Tolvan. */
export function restoreProgramSearch(env: Env): void {
  if (isAdded) delete env[NO_CURRENT_FOLDER]
}
