import { BackgroundWrites } from '../../core/background-writes/index.ts'
import { all, db, run, sqlite, transaction } from '../../core/db/index.ts'
import { KV } from '../../core/kv/index.ts'
import { log } from '../../core/log/index.ts'

/** Seven days. */
const BUFFER_STALE_MS = 604_800_000

const bufferId = (projectId: string, workspaceId: string, filePath: string) => `${projectId}:${workspaceId}:${filePath}`

/** A hash of the file's content on which each unsaved text is based. Only the window reads it. */
const typedOver = new KV<Record<string, string>>('editor-buffer-base', { isImported: true })

export interface EditorBuffer {
  filePath: string
  content: string
  /** Null when it is not known. */
  typedOver: string | null
}

interface StoredBuffer extends EditorBuffer {
  projectId: string
  workspaceId: string
}

const writes = new BackgroundWrites<StoredBuffer | 'deleted'>((id, buffer) => {
  if (buffer === 'deleted') {
    transaction(() => {
      run(db.deleteFrom('editor_buffers').where('id', '=', id))
      typedOver.delOrThrow(id)
    })
    return
  }
  const { projectId, workspaceId, filePath, content, typedOver: base } = buffer
  const saved = { content, updated_at: Date.now() }
  transaction(() => {
    run(
      db
        .insertInto('editor_buffers')
        .values({ id, project_id: projectId, workspace_id: workspaceId, file_path: filePath, ...saved })
        .onConflict(row => row.column('id').doUpdateSet(saved)),
    )
    typedOver.setOrThrow(id, base ?? '')
  })
})

/** The texts of a project that are not stored yet. */
function findWaiting(projectId: string): StoredBuffer[] {
  return [...writes.waiting.values()].flatMap(buffer =>
    buffer !== 'deleted' && buffer.projectId === projectId ? [buffer] : [],
  )
}

/**
 * Keeps what a person typed and has not saved yet, so that a restart does not lose it. Never waits for a locked
 * database, but stores the text later.
 */
export const editorBufferService = {
  saveBuffer(projectId: string, workspaceId: string, filePath: string, content: string, base: string): void {
    const buffer = { projectId, workspaceId, filePath, content, typedOver: base }
    writes.set(bufferId(projectId, workspaceId, filePath), buffer)
  },

  clearBuffer(projectId: string, workspaceId: string, filePath: string): void {
    writes.set(bufferId(projectId, workspaceId, filePath), 'deleted')
  },

  listBuffers(projectId: string, workspaceId: string): EditorBuffer[] {
    const stored = all(
      db
        .selectFrom('editor_buffers')
        .select(['id', 'file_path as filePath', 'content'])
        .where('workspace_id', '=', workspaceId)
        .where('project_id', '=', projectId),
    ).flatMap(({ id, ...buffer }) => (writes.waiting.has(id) ? [] : [{ ...buffer, typedOver: typedOver.get(id) }]))
    const waiting = findWaiting(projectId)
      .filter(buffer => buffer.workspaceId === workspaceId)
      .map(({ filePath, content, typedOver: base }) => ({ filePath, content, typedOver: base }))
    return [...stored, ...waiting]
  },

  /** The files with unsaved text in a project's own folder and in those of its tasks, the last changed first. */
  listUnsavedFiles(projectId: string): string[] {
    const ofTasks = db.selectFrom('tasks').select('workspace_id').where('workspace_id', 'is not', null)
    const ofProject = db
      .selectFrom('editor_buffers')
      .select(['id', 'file_path'])
      .where('project_id', '=', projectId)
      .where(({ or, eb }) => or([eb('workspace_id', 'like', '%:root'), eb('workspace_id', 'in', ofTasks)]))
    const stored = all(ofProject.orderBy('updated_at', 'desc')).filter(({ id }) => !writes.waiting.has(id))
    return [
      ...findWaiting(projectId).map(({ filePath }) => filePath),
      ...stored.map(({ file_path: filePath }) => filePath),
    ]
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
