import { win32 } from 'node:path'

import { getWindowsEnvValue } from '../shell-env/index.ts'

/** The extensions of programs that Windows uses by default. */
export const USUAL_PATHEXT = '.COM;.EXE;.BAT;.CMD;.VBS;.VBE;.JS;.JSE;.WSF;.WSH;.MSC'

interface ProgramSearch {
  command: string
  cwd: string
  env: NodeJS.ProcessEnv
  fileExists: (path: string) => boolean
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
