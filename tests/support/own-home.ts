import { mkdtempSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { vi } from 'vitest'

import { freshDatabase } from '../../src/main/core/db/testing.ts'
import { appSettingsService } from '../../src/main/core/settings/index.ts'
import { projectManager } from '../../src/main/workspace/projects/index.ts'
import { prepareHome, removeHome } from './tasks.ts'

/** Gives a test an empty database and a home folder of its own, for projects, agents and tmux. */
export function enterOwnHome(): { root: string; leave: () => Promise<void> } {
  const closeDatabase = freshDatabase()
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-tasks-')))
  for (const [name, value] of Object.entries(prepareHome(root))) vi.stubEnv(name, value)
  // The cached setting contains the home folder, in which worktrees are created.
  appSettingsService.reset('localProject')
  const leave = async () => {
    await projectManager.dispose()
    vi.restoreAllMocks()
    vi.unstubAllEnvs()
    closeDatabase()
    removeHome(root)
  }
  return { root, leave }
}
