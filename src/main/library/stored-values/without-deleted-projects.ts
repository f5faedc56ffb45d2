import { all, db } from '../../core/db/index.ts'

/**
 * Leaves out deleted projects. What was only for them is then for nobody, and not for the agents that were chosen with
 * them.
 */
export function withoutDeletedProjects<T extends { projectIds: string[] }>(given: T, forNobody: Partial<T>): T {
  if (given.projectIds.length === 0) return given
  const existing = all(db.selectFrom('projects').select('id').where('id', 'in', given.projectIds)).map(({ id }) => id)
  const projectIds = given.projectIds.filter(id => existing.includes(id))
  return { ...given, projectIds, ...(projectIds.length === 0 && forNobody) }
}
