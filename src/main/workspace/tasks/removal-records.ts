import { all, db, run } from '../../core/db/index.ts'

/** What is still to be removed of an archived or deleted task. */
export interface Removal {
  /** Needed because one task can be archived several times. */
  id: string
  taskId: string
  projectId: string
  taskBranch?: string
  /** The folder in which the task worked. */
  folder?: string
  isDeleted: boolean
  /** Whether the branch was made for the task. */
  isOwnBranch: boolean
}

export function findRemovals(projectId: string): Removal[] {
  return all(db.selectFrom('task_removals').selectAll().where('project_id', '=', projectId)).map(row => ({
    id: row.id,
    taskId: row.task_id,
    projectId: row.project_id,
    taskBranch: row.task_branch ?? undefined,
    folder: row.folder ?? undefined,
    isDeleted: row.is_deleted === 1,
    isOwnBranch: row.is_own_branch === 1,
  }))
}

/** Adds a removal, or replaces it by what is left of it. */
export function storeRemoval({ id, taskId, projectId, taskBranch, folder, ...removal }: Removal): void {
  const values = {
    task_id: taskId,
    project_id: projectId,
    task_branch: taskBranch,
    folder,
    is_deleted: removal.isDeleted,
    is_own_branch: removal.isOwnBranch,
  }
  run(
    db
      .insertInto('task_removals')
      .values({ id, ...values })
      .onConflict(row => row.column('id').doUpdateSet(values)),
  )
}

export function deleteRemoval(id: string): void {
  run(db.deleteFrom('task_removals').where('id', '=', id))
}
