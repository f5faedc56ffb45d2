import { statSync } from 'node:fs'

// On Windows, any user of the machine could create these folders.
const USUAL_PLACES = process.platform === 'win32' ? [] : ['/opt/homebrew/bin/git', '/usr/local/bin/git', '/usr/bin/git']

/** The person's own choice first, then the places where a git newer than the system's is installed. */
export function resolveGitExecutable(gitPath: string | undefined, candidates = USUAL_PLACES): string {
  return [gitPath?.trim() ?? '', ...candidates].find(isFile) ?? 'git'
}

function isFile(path: string): boolean {
  try {
    return path !== '' && statSync(path).isFile()
  } catch {
    return false
  }
}

/** The git of every local git command. Chosen once, before the login shell's variables join the environment. */
export const GIT_EXECUTABLE = resolveGitExecutable(process.env.GIT_PATH)
