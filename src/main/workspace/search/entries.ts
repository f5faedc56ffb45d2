import type { Conversation } from '#shared/conversations.ts'
import type { Issue } from '#shared/issues.ts'
import type { Project } from '#shared/projects.ts'
import type { SearchKind } from '#shared/search.ts'
import type { Task } from '#shared/tasks.ts'

import { all, db } from '../../core/db/index.ts'

/** One row of the full-text table. Its kind, title and keywords are searched. */
export interface Entry {
  kind: SearchKind
  id: string
  projectId: string | null
  /** The task that a conversation belongs to. */
  taskId: string | null
  title: string
  keywords: string
}

export type IndexedProject = Pick<Project, 'id' | 'name' | 'path'>
export type IndexedTask = Pick<Task, 'id' | 'projectId' | 'name' | 'taskBranch' | 'linkedIssue'>
export type IndexedConversation = Pick<Conversation, 'id' | 'projectId' | 'taskId' | 'title'>

export function projectEntry({ id, name, path }: IndexedProject): Entry {
  return { kind: 'project', id, projectId: null, taskId: null, title: name, keywords: path }
}

export function taskEntry({ id, projectId, name, taskBranch, linkedIssue }: IndexedTask): Entry {
  const keywords = [taskBranch, linkedIssue?.identifier, linkedIssue?.title].filter(Boolean).join(' ')
  return { kind: 'task', id, projectId, taskId: null, title: name, keywords }
}

export function conversationEntry({ id, projectId, taskId, title }: IndexedConversation): Entry {
  return { kind: 'conversation', id, projectId, taskId, title, keywords: '' }
}

/** An entry for everything that can be found. */
export function entriesOfAll() {
  const projects = all(db.selectFrom('projects').select(['id', 'name', 'path']))
  const tasks = all(
    db
      .selectFrom('tasks')
      .select(['id', 'project_id as projectId', 'name', 'task_branch', 'linked_issue'])
      .where('archived_at', 'is', null),
  )
  const conversations = all(
    db.selectFrom('conversations').select(['id', 'project_id as projectId', 'task_id as taskId', 'title']),
  )
  return {
    projects: projects.map(projectEntry),
    tasks: tasks.map(({ task_branch, linked_issue, ...task }) =>
      taskEntry({ ...task, taskBranch: task_branch ?? undefined, linkedIssue: parseIssue(linked_issue) }),
    ),
    conversations: conversations.map(conversationEntry),
  }
}

function parseIssue(text: string | null): Issue | undefined {
  try {
    return (JSON.parse(text ?? 'null') as Issue | null) ?? undefined
  } catch {
    return undefined
  }
}
