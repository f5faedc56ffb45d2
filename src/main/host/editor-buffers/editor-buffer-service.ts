import { all, db, run, sqlite, transaction } from '../../core/db/index.ts'
import { KV } from '../../core/kv/index.ts'
import { log } from '../../core/log/index.ts'

/** Seven days. */
const BUFFER_STALE_MS = 604_800_000

const bufferId = (projectId: string, workspaceId: string, filePath: string) => `${projectId}:${workspaceId}:${filePath}`

/** A hash of the file's content on which each unsaved text is based. Only the window reads it. */
const typedOver = new KV<Record<string, string>>('editor-buffer-base')

export interface EditorBuffer {
  filePath: string
  content: string
  /** Null when it is not known. */
  typedOver: string | null
}

/** Keeps what a person typed and has not saved yet, so that a restart does not lose it. */
export const editorBufferService = {
  saveBuffer(projectId: string, workspaceId: string, filePath: string, content: string, base: string): void {
    const id = bufferId(projectId, workspaceId, filePath)
    const saved = { content, updated_at: Date.now() }
    transaction(() => {
      run(
        db
          .insertInto('editor_buffers')
          .values({ id, project_id: projectId, workspace_id: workspaceId, file_path: filePath, ...saved })
          .onConflict(row => row.column('id').doUpdateSet(saved)),
      )
      typedOver.setOrThrow(id, base)
    })
  },

  clearBuffer(projectId: string, workspaceId: string, filePath: string): void {
    const id = bufferId(projectId, workspaceId, filePath)
    run(db.deleteFrom('editor_buffers').where('id', '=', id))
    typedOver.del(id)
  },

  listBuffers(projectId: string, workspaceId: string): EditorBuffer[] {
    return all(
      db
        .selectFrom('editor_buffers')
        .select(['id', 'file_path as filePath', 'content'])
        .where('workspace_id', '=', workspaceId)
        .where('project_id', '=', projectId),
    ).map(({ id, ...buffer }) => ({ ...buffer, typedOver: typedOver.get(id) }))
  },

  /** The files of a project and its tasks that have unsaved text. */
  listUnsavedFiles(projectId: string): string[] {
    const ofProject = db.selectFrom('editor_buffers').select('file_path').where('project_id', '=', projectId)
    return all(ofProject.orderBy('updated_at', 'desc')).map(({ file_path }) => file_path)
  },

  /**
   * Deletes unsaved texts that are older than a week and whose task no longer exists. Texts of a project's own folder
   * are always kept.
   */
  pruneStale(): void {
    try {
      transaction(() => {
        sqlite()
          .prepare(
            `DELETE FROM editor_buffers WHERE updated_at < ? AND workspace_id NOT LIKE '%:root'
             AND workspace_id NOT IN (SELECT workspace_id FROM tasks WHERE workspace_id IS NOT NULL)`,
          )
          .run(Date.now() - BUFFER_STALE_MS)
        sqlite()
          .prepare(
            `DELETE FROM kv WHERE key LIKE 'editor-buffer-base:%'
             AND substr(key, length('editor-buffer-base:') + 1) NOT IN (SELECT id FROM editor_buffers)`,
          )
          .run()
      })
    } catch (error) {
      log.error('Failed to prune stale editor buffers:', error)
    }
  },
}
