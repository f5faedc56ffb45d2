import { posix } from 'node:path'

import { basenameFromAnyPath, isWindowsDeviceName } from '#shared/paths.ts'

export const SSH_PROJECT_STATE_DIR_NAME = '.tolvan'
const WORKTREE_POOL_DIR_NAME = 'worktrees'

// oxlint-disable-next-line no-control-regex -- they are what is looked for
const UNSAFE_IN_FILE_NAMES = /[<>:"/\\|?*\u0000-\u001f]/g

export function getDefaultSshWorktreeDirectory(projectPath: string): string {
  return posix.join(projectPath, SSH_PROJECT_STATE_DIR_NAME, WORKTREE_POOL_DIR_NAME)
}

/**
 * Turns a project's name into a folder name that is valid on every system. Returns the fallback if nothing usable is
 * left.
 */
export function safePathSegment(name: string, fallback: string): string {
  const segment = basenameFromAnyPath(name)
    .replace(UNSAFE_IN_FILE_NAMES, '-')
    // Most programs for Windows cannot open a folder whose name ends like this.
    .replace(/[.\s]+$/, '')
    .trim()
  const unusable = segment === '' || isWindowsDeviceName(segment)
  return unusable ? fallback : segment
}
