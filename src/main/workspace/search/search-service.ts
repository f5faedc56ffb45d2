import type { SearchKind, SearchRequest, SearchResult } from '#shared/search.ts'
import type { Task } from '#shared/tasks.ts'

import { all, db } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import { conversationEvents } from '../conversations/index.ts'
import { projectEvents } from '../projects/index.ts'
import { taskEvents } from '../tasks/index.ts'
import {
  conversationEntry,
  entriesOfAll,
  type IndexedConversation,
  type IndexedProject,
  type IndexedTask,
  projectEntry,
  taskEntry,
} from './entries.ts'
import {
  isComplete,
  matchText,
  putEntry,
  removeEntry,
  removeEntryWithContent,
  replaceAllEntries,
} from './search-index.ts'

const MAX_RECENTS = 10

/** Finds projects, tasks and the conversations of the current task, and keeps the search index up to date. */
export class SearchService {
  initialize(): void {
    taskEvents.on('task:created', task => this.upsertTask(task))
    taskEvents.on('task:updated', task => this.upsertTask(task))
    taskEvents.on('task:archived', id => this.removeByType('task', id))
    taskEvents.on('task:deleted', id => removeWithContent('task', id))
    projectEvents.on('project:created', project => this.upsertProject(project))
    projectEvents.on('project:updated', project => this.upsertProject(project))
    projectEvents.on('project:deleted', id => removeWithContent('project', id))
    conversationEvents.on('conversation:created', conversation => this.upsertConversation(conversation))
    conversationEvents.on('conversation:renamed', (...args) => this.upsertConversationById(...args))
    conversationEvents.on('conversation:deleted', id => this.removeByType('conversation', id))
    this.backfill()
  }

  search({ query, context }: SearchRequest): SearchResult[] {
    const text = query.trim()
    if (text === '') return this.recents(context)
    try {
      return matchText(text, context?.taskId)
    } catch (error) {
      log.warn('SearchService: FTS query failed', { query, error: String(error) })
      return []
    }
  }

  /** The tasks used last and, in a task, its conversations. */
  recents({ projectId, taskId }: SearchRequest['context'] = {}): SearchResult[] {
    const tasks = db
      .selectFrom('tasks')
      .select(['id', 'project_id as projectId', 'name as title'])
      .where('archived_at', 'is', null)
      .orderBy('last_interacted_at', 'desc')
      .limit(MAX_RECENTS)
    const conversations = db
      .selectFrom('conversations')
      .select(['id', 'project_id as projectId', 'task_id as taskId', 'title'])
      .where('task_id', '=', taskId ?? '')
      .orderBy('last_interacted_at', 'desc')
      .limit(MAX_RECENTS)
    return [
      ...all(projectId ? tasks.where('project_id', '=', projectId) : tasks).map(task => ({
        kind: 'task' as const,
        taskId: null,
        ...task,
        subtitle: '',
        score: 0,
      })),
      ...all(conversations).map(row => ({ kind: 'conversation' as const, ...row, subtitle: '', score: 0 })),
    ]
  }

  upsertProject(project: IndexedProject): void {
    attempt('upsertProject', { projectId: project.id }, () => putEntry(projectEntry(project)))
  }

  upsertTask(task: IndexedTask & Pick<Task, 'archivedAt'>): void {
    attempt('upsertTask', { taskId: task.id }, () => {
      // An archived task can still be renamed, but must not be found.
      if (task.archivedAt) removeEntry('task', task.id)
      else putEntry(taskEntry(task))
    })
  }

  upsertConversation(conversation: IndexedConversation): void {
    attempt('upsertConversation', { conversationId: conversation.id }, () => putEntry(conversationEntry(conversation)))
  }

  upsertConversationById(id: string, projectId: string, taskId: string, title: string): void {
    attempt('upsertConversationById', { conversationId: id }, () =>
      putEntry(conversationEntry({ id, projectId, taskId, title })),
    )
  }

  removeByType(itemType: SearchKind, itemId: string): void {
    attempt('removeByType', { itemType, itemId }, () => removeEntry(itemType, itemId))
  }

  /**
   * Rebuilds the index if its number of entries is wrong. That is so in a new database, after an import, and when an
   * earlier version has left entries of deleted things behind.
   */
  backfill(): void {
    attempt('backfill', {}, () => {
      if (isComplete()) return
      const { projects, tasks, conversations } = entriesOfAll()
      replaceAllEntries([...projects, ...tasks, ...conversations])
      log.info('SearchService: backfilled search index', {
        tasks: tasks.length,
        projects: projects.length,
        conversations: conversations.length,
      })
    })
  }
}

function removeWithContent(itemType: 'project' | 'task', itemId: string): void {
  attempt('removeByType', { itemType, itemId }, () => removeEntryWithContent(itemType, itemId))
}

/** Errors are only logged, since the index must not undo the change that it follows. */
function attempt(operation: string, details: object, work: () => void): void {
  try {
    work()
  } catch (error) {
    log.warn(`SearchService: ${operation} failed`, { ...details, error: String(error) })
  }
}

export const searchService = new SearchService()
