import { readFileSync } from 'node:fs'
import { win32 } from 'node:path'

import { getWindowsEnvValue, getWindowsShell } from '../shell-env/index.ts'
import { batchFileLine, shellLineArgs } from './windows-command-line.ts'

/** The extensions of programs that Windows uses by default. */
export const USUAL_PATHEXT = '.COM;.EXE;.BAT;.CMD;.VBS;.VBE;.JS;.JSE;.WSF;.WSH;.MSC'

/** What the search for a program needs to know about the machine. */
export interface WindowsMachine {
  env: NodeJS.ProcessEnv
  fileExists: (path: string) => boolean
  readText?: (path: string) => string
}

interface ProgramSearch extends WindowsMachine {
  command: string
  cwd: string
}

/**
 * Finds a program, which can be named without its extension. Unlike Windows itself, this does not look in the working
 * folder: a stranger's branch could contain a file with the name of an agent.
 */
export function findWindowsProgram({ command, cwd, env, fileExists }: ProgramSearch): string | undefined {
  const list = (text: string) =>
    text
      .split(';')
      .map(item => item.trim())
      .filter(Boolean)
  const folders = /[\\/]/.test(command)
    ? [cwd]
    : list(getWindowsEnvValue(env, 'PATH') ?? '').filter(folder => win32.isAbsolute(folder))
  const extensions = list(getWindowsEnvValue(env, 'PATHEXT') ?? USUAL_PATHEXT).map(extension =>
    extension.startsWith('.') ? extension : `.${extension}`,
  )
  // Files without an extension are no programs. Npm puts a script for other systems there.
  if (win32.extname(command)) extensions.unshift('')
  return folders
    .map(folder => win32.resolve(folder, command))
    .flatMap(path => extensions.map(extension => path + extension))
    .find(fileExists)
}

export function isBatchFile(program: string): boolean {
  return /\.(cmd|bat)$/i.test(program)
}

/**
 * How to start a batch file, which Node.js refuses to do itself. Programs that npm has installed are such files. They
 * are passed over and the real program is started, which then gets line breaks in its arguments, and 32,767 characters
 * instead of 8,191.
 */
export function startBatchFile(
  file: string,
  args: string[],
  machine: WindowsMachine,
): { command: string; args: string[] } {
  const [program, ...first] = findRealProgram(file, machine) ?? []
  if (program) return { command: program, args: [...first, ...args] }
  return { command: getWindowsShell(machine.env), args: shellLineArgs(batchFileLine(file, args)) }
}

/** The end of npm's batch files: `"%_prog%" options "%dp0%\script" %*`, or the same with a program and nothing before. */
const NPM_START = /(?:"%_prog%" (?<options>[\w=:.,\- ]*) )?"%dp0%\\(?<target>[^"%]+)" +%\*\s*$/

/** The program that a batch file of npm starts, with its first arguments. Returns undefined for other batch files. */
function findRealProgram(file: string, machine: WindowsMachine): string[] | undefined {
  const { fileExists, readText = path => readFileSync(path, 'utf8') } = machine
  let text: string
  try {
    text = readText(file)
  } catch {
    return undefined
  }
  const { options, target } = NPM_START.exec(text)?.groups ?? {}
  // Some scripts want variables, which are set before.
  if (!target || /^@SET /im.test(text)) return undefined
  const folder = win32.dirname(file)
  const path = win32.join(folder, target)
  if (options === undefined) return /\.exe$/i.test(path) ? [path] : undefined

  const interpreter = /^ *SET "_prog=([\w.-]+)"\s*$/m.exec(text)?.[1]
  if (interpreter === undefined) return undefined
  const beside = win32.join(folder, `${interpreter}.exe`)
  const program = fileExists(beside) ? beside : findWindowsProgram({ ...machine, command: interpreter, cwd: folder })
  return program && /\.exe$/i.test(program) ? [program, ...options.split(' ').filter(Boolean), path] : undefined
}
