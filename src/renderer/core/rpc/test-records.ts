import type { Conversation } from '#shared/conversations.ts'
import type { Issue } from '#shared/issues.ts'
import type { LocalProject } from '#shared/projects.ts'
import type { PullRequest } from '#shared/pull-requests.ts'
import type { Task } from '#shared/tasks.ts'

// Complete records, as the main process returns them, for tests that care about a few of their fields.

const TIME = '2026-01-01 10:00:00'

export const testProject = (id: string, more: Partial<LocalProject> = {}): LocalProject => ({
  type: 'local',
  id,
  name: id,
  path: `/work/${id}`,
  description: null,
  logo: null,
  baseRef: 'main',
  createdAt: TIME,
  updatedAt: TIME,
  ...more,
})

/** Belongs to the project "p" unless `more` names another. */
export const testTask = (id: string, more: Partial<Task> = {}): Task => ({
  id,
  projectId: 'p',
  name: id,
  status: 'in_progress',
  createdAt: TIME,
  updatedAt: TIME,
  statusChangedAt: TIME,
  prs: [],
  conversations: {},
  isPinned: false,
  isStrangers: false,
  checkedOutBranch: more.taskBranch,
  ...more,
})

export const testConversation = (id: string, more: Partial<Conversation> = {}): Conversation => ({
  id,
  title: id,
  taskId: 't',
  projectId: 'p',
  providerId: 'claude',
  resume: false,
  lastInteractedAt: null,
  isInitialConversation: false,
  automationId: null,
  ...more,
})

export const testIssue = (identifier: string, more: Partial<Issue> = {}): Issue => ({
  provider: 'jira',
  identifier,
  title: `About ${identifier}`,
  url: identifier,
  fetchedAt: TIME,
  ...more,
})

/** Comes from a branch of the repository itself unless `more` names a fork. */
export const testPullRequest = (
  repositoryUrl: string,
  number: number,
  headRefName: string,
  more: Partial<PullRequest> = {},
): PullRequest => ({
  url: `${repositoryUrl}/pull/${number}`,
  provider: 'github',
  repositoryUrl,
  baseRefName: 'main',
  baseRefOid: 'base',
  headRepositoryUrl: repositoryUrl,
  isCrossRepository: more.headRepositoryUrl !== undefined && more.headRepositoryUrl !== repositoryUrl,
  headRefName,
  headRefOid: 'head',
  identifier: `#${number}`,
  title: headRefName,
  description: null,
  status: 'open',
  isDraft: false,
  additions: null,
  deletions: null,
  changedFiles: null,
  commitCount: null,
  mergeableStatus: null,
  mergeStateStatus: null,
  reviewDecision: null,
  createdAt: TIME,
  updatedAt: TIME,
  author: null,
  labels: [],
  assignees: [],
  checks: [],
  hasHiddenChecks: false,
  ...more,
})
