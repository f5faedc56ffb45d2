import type { posix } from 'node:path'

import { err, ok, type Err, type Failure, type Result } from '#shared/result.ts'

export type InvalidWorktreeDirectory = Failure<'invalid-worktree-directory'>

export interface DirectoryRules {
  projectPath: string
  /** The path rules of the machine that holds the project. */
  path: typeof posix
  /** Only called for a directory that begins with "~". */
  getHomeDirectory: () => Promise<string>
}

export interface DirectoryMaker {
  mkdir(path: string, options: { recursive: true }): Promise<unknown>
  realPath(path: string): Promise<string>
}

export const invalidDirectory = (): Err<InvalidWorktreeDirectory> =>
  err({ type: 'invalid-worktree-directory', message: 'The worktree directory cannot be used.' })

export async function normalizeWorktreeDirectory(
  input: string,
  { projectPath, path, getHomeDirectory }: DirectoryRules,
): Promise<Result<string, InvalidWorktreeDirectory>> {
  const directory = input.trim()
  if (!['~/', `~${path.sep}`].some(home => `${directory}/`.startsWith(home))) {
    return ok(path.isAbsolute(directory) ? directory : path.resolve(projectPath, directory))
  }
  try {
    const home = (await getHomeDirectory()).trim()
    return path.isAbsolute(home) ? ok(path.join(home, directory.slice(2))) : invalidDirectory()
  } catch {
    return invalidDirectory()
  }
}

/** Creates the folder and returns its real path, or undefined for a blank input. */
export async function resolveAndValidateWorktreeDirectory(
  input: string | undefined,
  rules: DirectoryRules,
  fs: DirectoryMaker,
): Promise<Result<string | undefined, InvalidWorktreeDirectory>> {
  if (!input?.trim()) return ok(undefined)
  const normalized = await normalizeWorktreeDirectory(input, rules)
  return normalized.success ? canonicalizeWorktreeDirectory(normalized.data, fs) : normalized
}

export async function canonicalizeWorktreeDirectory(
  directory: string,
  fs: DirectoryMaker,
): Promise<Result<string, InvalidWorktreeDirectory>> {
  try {
    await fs.mkdir(directory, { recursive: true })
    return ok(await fs.realPath(directory))
  } catch {
    return invalidDirectory()
  }
}
