import type { Result } from '#shared/result.ts'
import { createRPCController } from '#shared/rpc.ts'
import type { CatalogIndex, DetectedAgent, SkillAssignment, SkillRecord, SkillSource } from '#shared/skills.ts'

import { answer } from '../../core/rpc/index.ts'

type Answer<T> = Promise<Result<T, string>>

function notBuilt(..._request: unknown[]): never {
  throw new Error('This version cannot manage skills')
}

export const skillsController = createRPCController({
  getCatalog: (): Answer<CatalogIndex> => answer('Failed to get skills catalog:', notBuilt),
  refreshCatalog: (): Answer<CatalogIndex> => answer('Failed to refresh skills catalog:', notBuilt),
  install: (request: { skillId: string }): Answer<SkillRecord> =>
    answer('Failed to install skill:', () => notBuilt(request)),
  uninstall: (request: { skillId: string }): Answer<void> =>
    answer('Failed to uninstall skill:', () => notBuilt(request)),
  /** Answers null for an unknown id. */
  getDetail: (request: { skillId: string }): Answer<SkillRecord | null> =>
    answer('Failed to get skill detail:', () => notBuilt(request)),
  getDetectedAgents: (): Answer<DetectedAgent[]> => answer('Failed to detect agents:', notBuilt),
  create: (request: { name: string; description: string; content: string }): Answer<SkillRecord> =>
    answer('Failed to create skill:', () => notBuilt(request)),
  saveAssignment: (request: { skillId: string } & SkillAssignment): Answer<void> =>
    answer('Failed to save skill assignment:', () => notBuilt(request)),
  removeAssignment: (request: { skillId: string }): Answer<void> =>
    answer('Failed to remove skill assignment:', () => notBuilt(request)),
  getSources: (): Answer<SkillSource[]> => answer('Failed to get skill sources:', notBuilt),
  addSource: (request: { url: string }): Answer<SkillSource> =>
    answer('Failed to add skill source:', () => notBuilt(request)),
  removeSource: (request: { id: string }): Answer<void> =>
    answer('Failed to remove skill source:', () => notBuilt(request)),
})
