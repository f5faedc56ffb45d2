/*
 * Stores for each skill the agents and projects it is assigned to, and works out which skills a
 * project's tasks get. An assignment can outlast the folder of its skill, so `listProjectSkills`
 * looks at the disk on each call, while `listAssignments` goes by the stored values alone.
 */
import { z } from 'zod'

import type { SkillAssignment } from '#shared/skills.ts'

import { isFolder } from '../../host/fs/index.ts'
import { StoredEntries, withoutDeletedProjects } from '../stored-values/index.ts'
import { folderOf, isSkillId } from './skill-folders.ts'

const assignmentSchema = z.object({ agentIds: z.string().array(), projectIds: z.string().array() })

/** By the skill's id. */
const stored = new StoredEntries('skill_assignments')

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
  stored.set(skillId, assignment)
}

export function removeAssignment(skillId: string): void {
  stored.delete(skillId)
}

/** The ids of the installed skills that the project's tasks get. */
export async function listProjectSkills(projectId: string): Promise<string[]> {
  const assigned = [...listAssignments()].flatMap(([id, { projectIds }]) => (projectIds.includes(projectId) ? id : []))
  // The id is checked first, because it comes from stored data and `folderOf` derives a folder
  // from it.
  const found = await Promise.all(assigned.map(async id => isSkillId(id) && (await isFolder(folderOf(id)))))
  // `Promise.all` keeps the order, so ids [a, b] with results [true, false] give [a].
  return assigned.filter((_, index) => found[index])
}
