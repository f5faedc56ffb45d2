/*
 * Checks which stored pull requests the controller returns for a project, a filter or a task. The
 * rows are written straight into a fresh database, so nothing has to be fetched from GitHub. The
 * first two tests need no more than that. The last one also creates a Git repository in a
 * temporary home, because its answers depend on whether the project is open and on its remotes;
 * its steps build on each other and cannot be reordered.
 */
import { mkdtempSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { beforeEach, expect, test, vi } from 'vitest'

import type { PullRequestListOptions } from '#shared/pull-requests.ts'

import { TestRepository } from '../../../../tests/support/repositories.ts'
import { makeProject, open, prepareHome, removeHome, storeTask } from '../../../../tests/support/tasks.ts'
import { db, type NewRow, run } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { forgetRemotes } from '../../workspace/git/index.ts'
import { projectManager } from '../../workspace/projects/index.ts'
import { pullRequestController as requests } from './index.ts'

const APP = 'https://github.com/acme/app'
const FORK = 'https://github.com/eve/app'

beforeEach(freshDatabase)

/** The higher the number, the newer the request. */
function store(number: number, values: Partial<NewRow<'pull_requests'>> = {}): string {
  // Number 12 gives 2026-01-12, both as the time of creation and of the last update, unless the
  // values replace them.
  const time = `2026-01-${String(number % 100).padStart(2, '0')}T00:00:00Z`
  const row = {
    url: `${APP}/pull/${number}`,
    repository_url: APP,
    base_ref_name: 'main',
    base_ref_oid: 'b',
    head_repository_url: APP,
    head_ref_name: `branch-${number}`,
    head_ref_oid: 'h',
    identifier: `#${number}`,
    title: `Request ${number}`,
    pull_request_created_at: time,
    pull_request_updated_at: time,
    ...values,
  }
  run(db.insertInto('pull_requests').values(row))
  // Labels and assignees refer to a request by its address, so tests need it back.
  return row.url
}

function addProject(...remotes: string[]): string {
  run(db.insertInto('projects').values({ id: 'p', name: 'app', path: '/app' }))
  for (const remote_url of remotes) {
    // The address also serves as the name, so that several remotes of one project have different
    // names.
    run(db.insertInto('project_remotes').values({ project_id: 'p', remote_name: remote_url, remote_url }))
  }
  return 'p'
}

async function list(projectId: string, options?: PullRequestListOptions): Promise<(string | null)[]> {
  const answer = await requests.listPullRequests(projectId, options)
  if (!answer.success) throw new Error(answer.error.message)
  // The total is that of the returned page, not of all matches: with 60 requests it is 50 for the
  // first page and 10 for the second.
  expect(answer.data.totalCount).toBe(answer.data.prs.length)
  return answer.data.prs.map(({ identifier }) => identifier)
}

test('requests are filtered, searched and sorted', async () => {
  const projectId = addProject(APP, 'git@example.com:acme/other')
  const people = ['ada', 'bob'].map(name => ({ user_id: name, user_name: name }))
  run(db.insertInto('pull_request_users').values(people))
  const first = store(12, { author_user_id: 'ada', status: 'merged', head_ref_name: 'fix/login' })
  // Created before the others but updated last, so that sorting by creation and by update give
  // different orders. Its title mentions #12, for the search.
  const second = store(14, { status: 'closed', title: 'Follows #12', pull_request_created_at: '2025-12-01T00:00:00Z' })
  store(13, { author_user_id: 'bob', is_draft: 1 })
  // Belongs to a repository that is not a remote of the project, so it appears only when that
  // repository is asked for by name.
  store(1, { url: 'elsewhere', repository_url: FORK })
  // Puts l0 and l1 on #12, and l2 on #14.
  const labels = [first, first, second].map((url, index) => ({ pull_request_id: url, name: `l${index}`, color: null }))
  run(db.insertInto('pull_request_labels').values(labels))
  run(db.insertInto('pull_request_assignees').values({ pull_request_url: second, user_id: 'ada' }))

  // One matching label or author is enough, and #12 appears once although two of its labels match.
  // Different filters must all match. A search ignores spaces around it and the case of letters,
  // and looks at identifiers, titles and branches: " #12 " finds #12 itself and #14 by its title.
  const cases: [PullRequestListOptions, string[]][] = [
    [{}, ['#13', '#12', '#14']],
    [{ sort: 'oldest' }, ['#14', '#12', '#13']],
    [{ sort: 'recently-updated' }, ['#14', '#13', '#12']],
    [{ repositoryUrl: FORK }, ['#1']],
    [{ filters: { status: 'all' } }, ['#13', '#12', '#14']],
    [{ filters: { status: 'open' } }, ['#13']],
    [{ filters: { status: 'not-open' } }, ['#12', '#14']],
    [{ filters: { authorUserIds: ['ada', 'bob'] } }, ['#13', '#12']],
    [{ filters: { labelNames: ['l0', 'l1', 'l2'] } }, ['#12', '#14']],
    [{ filters: { assigneeUserIds: ['ada'], status: 'closed' } }, ['#14']],
    [{ searchQuery: ' #12 ' }, ['#12', '#14']],
    [{ searchQuery: 'FIX/log' }, ['#12']],
  ]
  // The options are on both sides so that a failure shows which case it was.
  for (const [options, found] of cases) expect([options, await list(projectId, options)]).toEqual([options, found])

  const user = { displayName: null, avatarUrl: null, url: null, userUpdatedAt: null, userCreatedAt: null }
  const ada = { userId: 'ada', userName: 'ada', ...user }
  const { data } = (await requests.listPullRequests(projectId, { searchQuery: 'follows' })) as { data: unknown }
  expect(data).toMatchObject({
    prs: [{ author: null, isDraft: false, labels: [{ name: 'l2', color: null }], assignees: [ada], checks: [] }],
  })
  // Arrays must match in length here, so an additional author, label or assignee would fail the
  // test.
  expect(await requests.getFilterOptions(projectId)).toMatchObject({
    data: {
      authors: [ada, { userId: 'bob' }],
      labels: [{ name: 'l0' }, { name: 'l1' }, { name: 'l2' }],
      assignees: [ada],
    },
  })
  // An unknown project gives empty lists, not an error.
  expect(await list('other project')).toEqual([])
  expect(await requests.getFilterOptions('other project')).toMatchObject({
    data: { authors: [], labels: [], assignees: [] },
  })
})

test('requests with the same time appear on exactly one page', async () => {
  const projectId = addProject(APP)
  // With equal times, the order by creation alone is not fixed, and a request could be on both
  // pages or on neither.
  for (let number = 1; number <= 60; number++) store(number, { pull_request_created_at: '2026-01-01T00:00:00Z' })
  const pages = [await list(projectId), await list(projectId, { offset: 50 })]
  expect(pages.map(page => page.length)).toEqual([50, 10])
  expect(new Set(pages.flat()).size).toBe(60)
})

test('a task has the request that it reviews, or those of its branch, but none of strangers', async () => {
  // The temporary directory can be a symbolic link, while Git reports resolved paths.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-pull-requests-')))
  for (const [name, value] of Object.entries(prepareHome(root))) vi.stubEnv(name, value)
  try {
    const project = makeProject(root, 'app')
    // Gives the branch, followed by the identifiers. A failed answer is returned whole, so that
    // the comparison shows its error.
    const ofTask = async (id: string) => {
      const answer = await requests.getPullRequestsForTask(project.id, id)
      return answer.success ? [answer.data.taskBranch, ...answer.data.prs.map(({ identifier }) => identifier)] : answer
    }
    // The task without a branch gets the id "null".
    for (const branch of ['main', 'patch', null]) storeTask(project.id, String(branch), { branch })
    storeTask(project.id, 'review', { branch: 'patch-5', pullRequest: 5 })
    store(1, { head_ref_name: 'patch', head_repository_url: FORK })
    // Somebody else's fork with a branch of the same name. #5 may appear only for the task that
    // reviews it, and #6 for none.
    const stranger = { head_ref_name: 'patch', head_repository_url: 'https://github.com/mallory/app' }
    store(5, stranger)
    store(6, stranger)
    // Marked as coming from another repository although its head address is that of the project,
    // so it must not appear for the task.
    store(7, { head_ref_name: 'patch', is_cross_repository: 1 })
    // Has the branch of the reviewing task, but the number stored with that task decides, so only
    // #5 is expected there.
    store(8, { head_ref_name: 'patch-5' })
    // A fork's main is not the project's main: the task on main gets #3 but not this one, even
    // once the fork is among the project's remotes.
    store(2, { head_ref_name: 'main', head_repository_url: FORK })
    store(3, { head_ref_name: 'main', base_ref_name: 'release' })
    // The branch fits, but the request was made to the fork and not to the project's repository.
    store(4, { url: 'elsewhere', head_ref_name: 'patch', repository_url: FORK })
    // The project is not open yet, so there is neither a branch nor a request.
    expect(await ofTask('patch')).toEqual([null])

    const repository = new TestRepository(project.path)
    // Git must not connect to the remote.
    repository.git('config', 'core.sshCommand', 'false')
    await open(project)
    expect(await ofTask('patch')).toEqual([null])
    repository.git('remote', 'add', 'origin', 'git@example.com:acme/app.git')
    forgetRemotes()
    // A remote outside GitHub counts as little as none.
    expect(await ofTask('patch')).toEqual([null])
    repository.git('remote', 'set-url', 'origin', 'git@github.com:acme/app.git')
    forgetRemotes()
    // The branch is known now, but #1 comes from a fork that the project does not have as a remote
    // yet.
    expect(await ofTask('patch')).toEqual(['patch'])
    // Makes the fork one of the project's own repositories, which is what lets #1 through.
    run(db.insertInto('project_remotes').values({ project_id: project.id, remote_name: 'mine', remote_url: FORK }))
    expect(await ofTask('patch')).toEqual(['patch', '#1'])
    expect(await ofTask('review')).toEqual(['patch-5', '#5'])
    expect(await ofTask('main')).toEqual(['main', '#3'])
    expect(await ofTask('null')).toEqual([null])
    // Asking for all tasks at once must agree with the single answers above. Additional keys in
    // byTask would not fail this comparison.
    const ofAll = await requests.getPullRequestsForTasks(project.id)
    expect(ofAll).toMatchObject({
      data: {
        byTask: { patch: [{ identifier: '#1' }], main: [{ identifier: '#3' }], review: [{ identifier: '#5' }] },
        rule: { defaultBranch: 'main', ownRepositories: [FORK] },
      },
    })
  } finally {
    // The projects are closed before their directory is removed, and this also happens when an
    // expectation fails.
    await projectManager.dispose()
    vi.unstubAllEnvs()
    removeHome(root)
  }
})
