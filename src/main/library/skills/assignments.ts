import { z } from 'zod'

import type { SkillAssignment } from '#shared/skills.ts'

import { isJsonObject } from '../../agents/config-files/index.ts'
import { isFolder } from '../../host/fs/index.ts'
import { StoredValue, withoutDeletedProjects } from '../stored-values/index.ts'
import { folderOf, isSkillId } from './skill-folders.ts'

const assignmentSchema = z.object({ agentIds: z.string().array(), projectIds: z.string().array() })

/** By the skill's id. */
const stored = new StoredValue<Record<string, unknown>>('skill_assignments', isJsonObject, () => ({}))

/** Skips invalid assignments, so that they do not hide the others. */
export function listAssignments(): Map<string, SkillAssignment> {
  return new Map(
    Object.entries(stored.get()).flatMap(([skillId, value]) => {
      const { data } = assignmentSchema.safeParse(value)
      return data ? [[skillId, withoutDeletedProjects(data, { agentIds: [] })] as const] : []
    }),
  )
}

export function storeAssignment(skillId: string, assignment: SkillAssignment): void {
  stored.change(all => ({ ...all, [skillId]: assignment }))
}

export function removeAssignment(skillId: string): void {
  if (!Object.hasOwn(stored.get(), skillId)) return
  stored.change(all => Object.fromEntries(Object.entries(all).filter(([id]) => id !== skillId)))
}

/** The ids of the installed skills that the project's tasks get. */
export async function listProjectSkills(projectId: string): Promise<string[]> {
  const assigned = [...listAssignments()].flatMap(([id, { projectIds }]) => (projectIds.includes(projectId) ? id : []))
  const found = await Promise.all(assigned.map(async id => isSkillId(id) && (await isFolder(folderOf(id)))))
  return assigned.filter((_, index) => found[index])
}
