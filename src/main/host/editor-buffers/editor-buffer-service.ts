import { all, db, run } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'

/** Seven days. */
const BUFFER_STALE_MS = 604_800_000

const bufferId = (projectId: string, workspaceId: string, filePath: string) => `${projectId}:${workspaceId}:${filePath}`

/** Keeps what a person typed and has not saved yet, so that a restart does not lose it. */
export const editorBufferService = {
  saveBuffer(projectId: string, workspaceId: string, filePath: string, content: string): void {
    const id = bufferId(projectId, workspaceId, filePath)
    const saved = { content, updated_at: Date.now() }
    run(
      db
        .insertInto('editor_buffers')
        .values({ id, project_id: projectId, workspace_id: workspaceId, file_path: filePath, ...saved })
        .onConflict(row => row.column('id').doUpdateSet(saved)),
    )
  },

  clearBuffer(projectId: string, workspaceId: string, filePath: string): void {
    run(db.deleteFrom('editor_buffers').where('id', '=', bufferId(projectId, workspaceId, filePath)))
  },

  clearAllForWorkspace(workspaceId: string): void {
    run(db.deleteFrom('editor_buffers').where('workspace_id', '=', workspaceId))
  },

  listBuffers(projectId: string, workspaceId: string): { filePath: string; content: string }[] {
    return all(
      db
        .selectFrom('editor_buffers')
        .select(['file_path as filePath', 'content'])
        .where('workspace_id', '=', workspaceId)
        .where('project_id', '=', projectId),
    )
  },

  /** Forgets what nobody touched for a week. */
  pruneStale(): void {
    try {
      run(db.deleteFrom('editor_buffers').where('updated_at', '<', Date.now() - BUFFER_STALE_MS))
    } catch (error) {
      log.error('Failed to prune stale editor buffers:', error)
    }
  },
}
