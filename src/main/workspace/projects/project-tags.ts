import { all, db, run } from '../../core/db/index.ts'

export function addProjectTag(projectId: string, tag: string): void {
  run(
    db
      .insertInto('project_tags')
      .values({ project_id: projectId, tag })
      .onConflict(known => known.doNothing()),
  )
}

export function removeProjectTag(projectId: string, tag: string): void {
  run(db.deleteFrom('project_tags').where('project_id', '=', projectId).where('tag', '=', tag))
}

/** All tags in use, without duplicates. */
export function getAllTags(): string[] {
  return all(db.selectFrom('project_tags').select('tag').distinct().orderBy('tag')).map(({ tag }) => tag)
}

/** The tags by project. Projects without tags are absent. */
export function getAllProjectTags(): Record<string, string[]> {
  const tags: Record<string, string[]> = {}
  for (const { project_id, tag } of all(db.selectFrom('project_tags').selectAll().orderBy('tag'))) {
    ;(tags[project_id] ??= []).push(tag)
  }
  return tags
}
