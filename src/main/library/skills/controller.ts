/*
 * Makes the functions of the skill library callable over RPC. Each handler passes a message for
 * the failure case and the function to run to answer, and promises a Result whose error is a
 * string. The handlers hold no logic or state of their own: they unpack the request object into
 * the arguments that the functions expect.
 */
import type { Result } from '#shared/result.ts'
import { createRPCController } from '#shared/rpc.ts'
import type { CatalogIndex, DetectedAgent, SkillAssignment, SkillRecord, SkillSource } from '#shared/skills.ts'

import { answer } from '../../core/rpc/index.ts'
import { detectAgents } from './agent-targets.ts'
import { removeAssignment } from './assignments.ts'
import { getCatalog, refreshCatalog } from './catalog.ts'
import { createSkill, getSkillDetail, installSkill, saveAssignment, uninstallSkill } from './skills.ts'
import { addSource, listSources, removeSource } from './sources.ts'

/**
 * Callers have to look at the Result to learn whether a call succeeded, since a failure is part of
 * the declared answer.
 */
type Answer<T> = Promise<Result<T, string>>

export const skillsController = createRPCController({
  getCatalog: (): Answer<CatalogIndex> => answer('Failed to get skills catalog:', getCatalog),
  refreshCatalog: (): Answer<CatalogIndex> => answer('Failed to refresh skills catalog:', refreshCatalog),
  install: ({ skillId }: { skillId: string }): Answer<SkillRecord> =>
    answer('Failed to install skill:', () => installSkill(skillId)),
  uninstall: ({ skillId }: { skillId: string }): Answer<void> =>
    answer('Failed to uninstall skill:', () => uninstallSkill(skillId)),
  /** Answers null for an unknown id. */
  getDetail: ({ skillId }: { skillId: string }): Answer<SkillRecord | null> =>
    answer('Failed to get skill detail:', async () => (await getSkillDetail(skillId)) ?? null),
  getDetectedAgents: (): Answer<DetectedAgent[]> => answer('Failed to detect agents:', detectAgents),
  create: (request: { name: string; description: string; content: string }): Answer<SkillRecord> =>
    answer('Failed to create skill:', () => createSkill(request.name, request.description, request.content)),
  // The skill's id is separated from the rest, so that the assignment passed on contains only the
  // agents and projects.
  saveAssignment: ({ skillId, agentIds, projectIds }: { skillId: string } & SkillAssignment): Answer<void> =>
    answer('Failed to save skill assignment:', () => saveAssignment(skillId, { agentIds, projectIds })),
  removeAssignment: ({ skillId }: { skillId: string }): Answer<void> =>
    answer('Failed to remove skill assignment:', () => removeAssignment(skillId)),
  // listSources returns its list directly, not as a promise, and can be passed on like the
  // asynchronous functions.
  getSources: (): Answer<SkillSource[]> => answer('Failed to get skill sources:', listSources),
  addSource: ({ url }: { url: string }): Answer<SkillSource> =>
    answer('Failed to add skill source:', () => addSource(url)),
  removeSource: ({ id }: { id: string }): Answer<void> =>
    answer('Failed to remove skill source:', () => removeSource(id)),
})
