/*
 * Drives the pull request controller against a simulated GitHub and checks both what callers get
 * back and what the window is shown. Each test starts with a fresh mirror from `openMirror`, whose
 * `app` holds the pull requests and whose `github` can be told to cut, delay or replace answers.
 * Since the controller reads a request again in the background after a change, many checks wait
 * for the latest update instead of looking at once.
 */
import { beforeEach, expect, test, vi } from 'vitest'

import { refuse } from '../../../../tests/support/github-refusals.ts'
import { expectLogged } from '../../../../tests/support/logs.ts'
import { type Mirror, openMirror } from '../../../../tests/support/mirror.ts'
import { log } from '../../core/log/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { githubConnectionService } from '../github/index.ts'
import { pullRequestController as requests } from './index.ts'

const APP = 'https://github.com/acme/app'

let mirror: Mirror
/** The errors that were logged. */
let errors: unknown[][]

// Vitest calls the function that a `beforeEach` hook returns after the test, so returning
// `mirror.close` closes the mirror again.
beforeEach(async () => {
  mirror = await openMirror()
  errors = []
  // Collects the details instead of printing them, so that a test can count and inspect them.
  vi.spyOn(log, 'error').mockImplementation((...details) => void errors.push(details))
  return mirror.close
})

/** Waits until the window shows the pull request like this. */
async function shows(expected: object): Promise<void> {
  // Looks at the latest update only, and just at the named fields. Earlier updates may differ,
  // which is why this retries until it fits.
  await vi.waitFor(() => expect(mirror.updated.at(-1)).toMatchObject(expected))
}

/** A new or merged pull request is shown before it was read again. */
async function hasReadAgain(number: number): Promise<void> {
  await requests.refreshPullRequest(APP, number)
}

test('a pull request is opened, made ready and merged', async () => {
  const captured = vi.spyOn(telemetryService, 'capture')
  const params = { repositoryUrl: APP, head: 'topic', base: 'main', title: 'Topic', body: 'Text', draft: true }
  expect(await requests.createPullRequest(params)).toEqual({ success: true, data: { url: `${APP}/pull/1`, number: 1 } })
  await shows({ identifier: '#1', headRefName: 'topic', description: 'Text', isDraft: true, status: 'open' })
  // The same head branch already has an open request, so a second try is refused with GitHub's
  // reason.
  expect(await requests.createPullRequest(params)).toEqual({
    success: false,
    error: { type: 'create_failed', message: 'A pull request already exists for topic.' },
  })
  // Telemetry gets the name of the error, not its message, which contains the branch name.
  expect(captured.mock.calls).toEqual([
    ['pr_created', { is_draft: true }],
    ['pr_creation_failed', { error_type: 'HttpError' }],
  ])

  expect(await requests.markReadyForReview(APP, 1)).toEqual({ success: true, data: undefined })
  await shows({ isDraft: false })

  // Somebody has pushed since the person looked.
  mirror.app.change(1, { headRefOid: 'newer' })
  // The merge names the commit the person has seen. The head is now "newer", so "head-1" is
  // refused and "newer" goes through.
  const merge = (commitHeadOid: string) => requests.mergePullRequest(APP, 1, { strategy: 'squash', commitHeadOid })
  expect(await merge('head-1')).toEqual({
    success: false,
    error: { type: 'merge_failed', message: 'Head branch was modified. Review and try the merge again.' },
  })
  // The failed merge has also caused a new read, which brings the window the head commit that the
  // next try needs.
  await shows({ headRefOid: 'newer', status: 'open' })
  expect(await merge('newer')).toEqual({ success: true, data: { sha: 'merged', merged: true } })
  await shows({ status: 'merged' })
  expect(mirror.github.requests.findLast(({ method }) => method === 'PUT')?.body).toMatchObject({
    merge_method: 'squash',
  })
  await hasReadAgain(1)
})

test('what GitHub has done counts as done although its answer got lost, and nothing else does', async () => {
  // The closed request added below takes number 1, so the one created later gets number 2.
  const { github, app } = mirror
  const params = { repositoryUrl: APP, head: 'topic', base: 'main', title: 'Topic', draft: true }
  const merge = () => requests.mergePullRequest(APP, 2, { strategy: 'merge', commitHeadOid: 'head-2' })
  const mergeRoute = 'PUT /repos/acme/app/pulls/2/merge'
  const notDone = { success: false, error: { message: expect.stringContaining('has not done this so far') } }

  // Another request of the same branch is not the new one.
  app.add({ headRefName: 'topic', baseRefName: 'old', title: 'Topic', state: 'CLOSED' })
  // Two disturbances for two tries: the first request is cut before GitHub acts, the second after
  // the request was created. Only the second may count as a success.
  github.disturb('POST /repos/acme/app/pulls', 'cut', { doneBefore: 'cut' })
  expect(await requests.createPullRequest(params)).toMatchObject(notDone)
  await mirror.told()
  expect(await requests.createPullRequest(params)).toEqual({ success: true, data: { url: `${APP}/pull/2`, number: 2 } })
  await shows({ identifier: '#2', isDraft: true })
  await hasReadAgain(2)

  // The change is made, but its answer is lost. The caller still gets a plain success.
  github.disturb('POST /graphql', { doneBefore: 'cut' })
  expect(await requests.markReadyForReview(APP, 2)).toEqual({ success: true, data: undefined })
  await shows({ isDraft: false })

  // A gateway gives up while GitHub is still at work.
  const { promise, resolve } = Promise.withResolvers<'as usual'>()
  // The merge gets a gateway's HTML page as its answer, and the read that checks the outcome is
  // held back until the promise resolves.
  github.disturb(mergeRoute, { status: 502, text: '<html>' })
  github.disturb('GET /repos/acme/app/pulls/2', promise)
  const merging = merge()
  // Waits until the code really asks for the state of the request. Released now, the answer says
  // that it is not merged, hence `notDone`.
  await github.request(({ method, path }) => method === 'GET' && path.endsWith('/pulls/2'))
  resolve('as usual')
  expect(await merging).toMatchObject(notDone)
  await shows({ status: 'open' })
  github.disturb(mergeRoute, { doneBefore: 'cut' })
  // Here the merge happens, but its answer and the check afterwards are both lost, so the message
  // must leave the outcome open.
  github.disturb('GET /repos/acme/app/pulls/2', 'cut')
  expect(await merge()).toMatchObject({
    error: { message: expect.stringContaining('may have done this all the same') },
  })
  // The read that follows a failed change finds the merge all the same.
  await shows({ status: 'merged' })
})

test('a pull request that GitHub has created without any answer is shown all the same', async () => {
  mirror.github.disturb('POST /repos/acme/app/pulls', { doneBefore: 'cut' })
  // Looking for the new request among the existing ones fails too, so the code cannot tell whether
  // it was created.
  mirror.github.disturb('GET /repos/acme/app/pulls', 'cut')
  const params = { repositoryUrl: APP, head: 'topic', base: 'main', title: 'Topic', draft: false }
  const unsure = expect.stringContaining('may have done this all the same')
  expect(await requests.createPullRequest(params)).toMatchObject({ error: { message: unsure } })
  // The failed creation starts a sync of the repository, and its completion is what is awaited
  // here.
  expect(await mirror.told()).toContain('full done 1')
})

test('a new or merged pull request is shown as soon as GitHub confirms it, however long it takes to read it again', async () => {
  const params = { repositoryUrl: APP, head: 'topic', base: 'main', title: 'Topic', body: 'Text', draft: true }
  const steps = [
    [() => requests.createPullRequest(params), { headRefName: 'topic', headRefOid: 'head-1', isDraft: true }],
    [() => requests.mergePullRequest(APP, 1, { strategy: 'merge', commitHeadOid: 'head-1' }), { status: 'merged' }],
  ] as const
  for (const [change, shown] of steps) {
    // Holds back the GraphQL read that follows the change. What is shown before `resolve` can
    // therefore only come from the confirmed change itself.
    const { promise, resolve } = Promise.withResolvers<'as usual'>()
    mirror.github.disturb('POST /graphql', promise)
    await change()
    // Checked without waiting: the update must be there by the time the change returns, and with
    // title and description, not just the changed fields.
    expect(mirror.updated.at(-1)).toMatchObject({ identifier: '#1', title: 'Topic', description: 'Text', ...shown })
    resolve('as usual')
    await hasReadAgain(1)
  }
})

test('a refusal without words names the field', async () => {
  // GitHub names only a code and a field here. The expected message is built from them: "invalid"
  // and "head" become "head is not valid".
  const faults = [{ resource: 'PullRequest', code: 'invalid', field: 'head' }]
  mirror.github.disturb('POST /repos/acme/app/pulls', refuse(422, 'Validation Failed', faults))
  const params = { repositoryUrl: APP, head: 'gone', base: 'main', title: 'Topic' }
  expect(await requests.createPullRequest(params)).toMatchObject({
    error: { message: 'Validation Failed: head is not valid' },
  })
})

test('a pull request that changes while it is read is read once more, and the old answer undoes nothing', async () => {
  mirror.app.add({ isDraft: true })
  await requests.refreshPullRequest(APP, 1)
  const changes = [
    [() => requests.markReadyForReview(APP, 1), { isDraft: false }],
    [() => requests.mergePullRequest(APP, 1, { strategy: 'merge', commitHeadOid: 'head-1' }), { status: 'merged' }],
  ] as const
  for (const [change, shown] of changes) {
    const held = Promise.withResolvers<'as usual'>()
    // A copy, because the change below alters the stored request, while the held answer must show
    // the state before it.
    const before = structuredClone(mirror.app.requests.get(1))
    const old = { body: { data: { repository: { pullRequest: before } } } }
    mirror.github.disturb(
      'POST /graphql',
      held.promise.then(() => old),
    )
    const asked = mirror.asked('getPullRequestByNumber')
    // Two refreshes at once lead to one question, so the count rises by one and not by two.
    const refreshes = [requests.refreshPullRequest(APP, 1), requests.refreshPullRequest(APP, 1)]
    // The read must have taken the held answer before the change starts. Marking as ready also
    // posts to GraphQL and could otherwise be the one that is held.
    await vi.waitFor(() => expect(mirror.asked('getPullRequestByNumber')).toBe(asked + 1))
    await change()
    await shows(shown)
    held.resolve('as usual')
    // The held answer is outdated by now. The first refresh still returns the changed state, since
    // the request was read once more, and the second returns null.
    expect(await Promise.all(refreshes)).toMatchObject([{ data: { pr: shown } }, { data: { pr: null } }])
    // One question was held and one came after the change: two in all for this round.
    await vi.waitFor(() => expect(mirror.asked('getPullRequestByNumber')).toBe(asked + 2))
    await hasReadAgain(1)
    await shows(shown)
  }
})

test('all files of a pull request are listed', async () => {
  const { github } = mirror
  const file = (index: number) => ({
    filename: `${index}.txt`,
    status: 'added',
    additions: 1,
    deletions: 0,
    blob_url: '',
  })
  // Serves 230 files in pages of 100, 100 and 30. The first two pages link to the next one, and
  // the third has no link, which ends the reading.
  github.rest('GET /repos/acme/app/pulls/1/files', ({ query, path }) => {
    const page = Number(query.get('page') ?? 1)
    const next = `<${github.url}${path.split('?')[0]}?per_page=100&page=${page + 1}>; rel="next"`
    // On page 3 this is the smaller of 100 and 230 - 200, so 30. Its last index is 200 + 29, which
    // gives "229.txt".
    const length = Math.min(100, 230 - (page - 1) * 100)
    const body = Array.from({ length }, (_, index) => file((page - 1) * 100 + index))
    return page < 3 ? { body, headers: { link: next } } : { body }
  })
  const answer = await requests.getPullRequestFiles(APP, 1)
  expect(answer).toMatchObject({ success: true })
  const files = answer.success ? answer.data.files : []
  expect([files.length, files.at(-1)]).toEqual([
    230,
    { filename: '229.txt', status: 'added', additions: 1, deletions: 0 },
  ])
  // One request for each page and none beyond the last.
  expect(github.requests).toHaveLength(3)
})

test('each failure has a type, and no secrets are logged', async () => {
  expectLogged(/PrSyncEngine: syncSingle failed/)
  const elsewhere = 'https://gitlab.com/acme/app'
  const merge = { strategy: 'merge', commitHeadOid: '' } as const
  const params = { repositoryUrl: elsewhere, head: 'topic', base: 'main', title: 'Topic' }
  const invalid = { success: false, error: { type: 'invalid_repository', input: elsewhere } }
  const captured = vi.spyOn(telemetryService, 'capture')
  expect(await requests.createPullRequest(params)).toMatchObject(invalid)
  expect(await requests.mergePullRequest(elsewhere, 1, merge)).toMatchObject(invalid)
  expect(await requests.markReadyForReview(elsewhere, 1)).toMatchObject(invalid)
  expect(await requests.getPullRequestFiles(elsewhere, 1)).toMatchObject(invalid)
  // A foreign address comes back as a result and is not thrown, so it counts neither as created
  // nor as a failed creation.
  expect(captured).not.toHaveBeenCalled()

  mirror.github.disturb('GET /repos/acme/app/pulls/1/files', 'cut')
  expect(await requests.getPullRequestFiles(APP, 1)).toMatchObject({ error: { type: 'files_failed' } })
  expect(errors).toHaveLength(1)
  // Logged details must be plain texts. An error object could carry the request along with its
  // token.
  expect(errors.flat().every(detail => typeof detail === 'string')).toBe(true)

  // Without a login, and with an empty `PATH` through which no program can be found, there is no
  // token left to use.
  githubConnectionService.logout()
  vi.stubEnv('PATH', '')
  expect(await requests.mergePullRequest(APP, 1, merge)).toEqual({
    success: false,
    error: { type: 'merge_failed', message: expect.stringMatching(/^GitHub is not connected.*settings/) },
  })
  // A refresh that cannot read anything is a success with null, not a failure. The engine logs it,
  // as expected at the top of the test.
  expect(await requests.refreshPullRequest(APP, 1)).toEqual({ success: true, data: { pr: null } })
  expect(await requests.syncPullRequests('p')).toMatchObject({
    success: false,
    error: { type: 'remote_not_ready', status: 'no_remote' },
  })
})
