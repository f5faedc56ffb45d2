/*
 * Tests automations from their creation to the prompt that reaches an agent, each test with a
 * fresh database, an account service and a home folder of its own. The agent is a shell script
 * installed as `claude`, which writes its prompt to a file, so the tests see both how many agents
 * started and what they were told. Runs go on in the background, so the tests wait for the rows of
 * the history and for the prompt files separately. The runner, the webhook service and the project
 * manager are shared by the tests, and the cleanup disposes of them after each one.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import type { RealtimeChannel } from '@supabase/realtime-js'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import type { CreateAutomationInput } from '#shared/automations.ts'
import { conversationCreatedChannel } from '#shared/events.ts'
import type { Project } from '#shared/projects.ts'
import { makePtySessionId } from '#shared/pty-session-id.ts'

import type { Accounts } from '../../../../tests/support/accounts.ts'
import { allowLogged, expectLogged } from '../../../../tests/support/logs.ts'
import { signIn, startAccount } from '../../../../tests/support/own-account.ts'
import { TestRepository } from '../../../../tests/support/repositories.ts'
import { startSshd } from '../../../../tests/support/sshd.ts'
import { makeProject, prepareHome, removeHome, saveConnection, storeTask } from '../../../../tests/support/tasks.ts'
import { agentStates } from '../../agents/agent-states/index.ts'
import { ptySessionRegistry } from '../../agents/pty/index.ts'
import { tolvanAccountService as account } from '../../core/account/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { events } from '../../core/events/index.ts'
import { log } from '../../core/log/index.ts'
import { appSettingsService, providerOverrideSettings } from '../../core/settings/index.ts'
import {
  ensureConversationSession,
  getConversationsForTask,
  noteAgentState,
  restConversations,
} from '../../workspace/conversations/index.ts'
import { projectManager } from '../../workspace/projects/index.ts'
import { findTask, taskManager, updateTask } from '../../workspace/tasks/index.ts'
import { automationsController as automations, localAutomationRunner, webhookTriggerService } from './index.ts'
import { LocalAutomationRunner } from './local-automation-runner.ts'

/** Writes its prompt, which is the last argument, to a file of its own. */
const agent = (folder: string) => `#!/bin/sh
[ "$1" = --version ] && exec echo 1.0.0
for last; do :; done
printf %s "$last" >'${folder}'/$$
read -r _
`

/**
 * These are set anew before each test and read by the helpers below, which therefore work only
 * inside a test.
 */
let root: string
let project: Project
let accounts: Accounts

beforeEach(async () => {
  const closeDatabase = freshDatabase()
  // The temporary folder can lie behind a symbolic link, as on macOS. The resolved path keeps
  // comparisons of paths from failing over two spellings of one folder.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-runs-')))
  const prompts = join(root, 'prompts')
  const variables = { ...prepareHome(root), TOLVAN_KEY_FILE: join(root, 'key') }
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value)
  appSettingsService.reset('localProject')
  mkdirSync(prompts)
  // The mode makes the script executable, without which it could not be started by its name.
  writeFileSync(join(root, 'bin/claude'), agent(prompts), { mode: 0o755 })
  project = makeProject(root, 'app')
  storeTask(project.id, 'review')
  accounts = await startAccount()
  // Runs after the test, and the order matters: what uses the account and the database stops
  // first, then those two are closed, and the folder goes last.
  return async () => {
    localAutomationRunner.dispose()
    await webhookTriggerService.dispose()
    await projectManager.dispose()
    await accounts.close()
    vi.restoreAllMocks()
    vi.unstubAllEnvs()
    closeDatabase()
    removeHome(root)
  }
})

/**
 * What is passed in replaces these defaults, so `{ taskId: null }` gives a daily automation that
 * has no task.
 */
const create = (more: Partial<CreateAutomationInput> = {}) =>
  automations.create({
    name: 'Morning review',
    projectId: project.id,
    taskId: 'review',
    provider: 'claude',
    prompt: 'Review the open pull requests',
    triggerType: 'cron',
    schedule: '0 7 * * *',
    ...more,
  })
/** Moves the next run of an automation to this time. */
const makeDue = (id: string, next_run_at: string) =>
  account.ask(client => client.from('automations').update({ next_run_at }).eq('id', id).throwOnError())
/**
 * Serves as a due time that has passed. It fits the schedule `0 7 * * *` in UTC.
 */
const MONDAY = '2026-01-05T07:00:00.000Z'
/**
 * One text for each agent that got as far as writing its prompt. The files are named after process
 * ids, so their order says nothing about which agent started first.
 */
const prompts = () => readdirSync(join(root, 'prompts')).map(name => readFileSync(join(root, 'prompts', name), 'utf8'))
const talks = () => getConversationsForTask(project.id, 'review')
/** Waits until this many runs have ended, and returns them. */
const ended = (count: number) =>
  vi.waitFor(
    async () => {
      const runs = await automations.listAllRuns()
      // The count is exact: if two runs have ended, waiting for one goes on until the timeout.
      // Runs that are still going do not count, but are returned as well.
      expect(runs.filter(({ status }) => status !== 'running')).toHaveLength(count)
      return runs
    },
    { timeout: 20_000 },
  )

test('a program that was closed over several due times makes one run, however often it looks', async () => {
  const emit = vi.spyOn(events, 'emit')
  const { id } = await create()
  const { nextRunAt } = (await automations.get(id))!
  await makeDue(id, MONDAY)
  // Three runners, each initialised twice below, make six looks that compete for the same due
  // automation.
  const runners = [localAutomationRunner, new LocalAutomationRunner(), new LocalAutomationRunner()]
  for (const runner of [...runners, ...runners]) runner.initialize()
  const [run] = await ended(1)
  expect(run).toMatchObject({ automationId: id, status: 'completed', scheduledFor: MONDAY })
  // The next run is computed from now and not from the missed time, so it is the same one as at
  // creation, and the days in between are skipped.
  expect((await automations.get(id))?.nextRunAt).toBe(nextRunAt)
  // The query is cut off because it holds the filter of the row. The last write to `automations`
  // must come before the first to `automation_runs`: the due time moves on before a run is
  // recorded, so another look no longer finds the automation due.
  const writes = accounts.requests.filter(({ method }) => method !== 'GET').map(({ path }) => path.split('?')[0])
  expect(writes.lastIndexOf('/rest/v1/automations')).toBeLessThan(writes.indexOf('/rest/v1/automation_runs'))

  // Nobody had opened the project, and the task was not live.
  const [conversation] = talks()
  expect(conversation).toMatchObject({ title: 'Morning review', automationId: id, providerId: 'claude' })
  expect(emit).toHaveBeenCalledWith(conversationCreatedChannel, { conversation })
  expect(agentStates.list()).toMatchObject([{ conversationId: conversation!.id, state: { status: 'working' } }])
  // The run ends once the agent is started, which can be a little before the script has written
  // its file.
  await vi.waitFor(() => expect(prompts()).toEqual(['Review the open pull requests']))
  for (const runner of runners) runner.dispose()
})

test('the agent of a run that nobody uses is ended, and resumes when somebody looks', async () => {
  await automations.runNow((await create()).id)
  await ended(1)
  await vi.waitFor(() => expect(prompts()).toHaveLength(1))
  const { id } = talks()[0]!
  const session = makePtySessionId(project.id, 'review', id)
  // The time is the limit before which the last use must lie. A second ahead lets a session pass
  // that was used just now, while 0 lets none pass.
  const rest = (since = Date.now() + 1000) => restConversations([id], since)
  // Each empty list from here on has one cause that keeps the agent alive, which is then taken
  // away. Here the agent is still working.
  expect(await rest()).toEqual([])
  noteAgentState(id, 'stopped')
  expect(await rest(0)).toEqual([])
  ptySessionRegistry.type(session, 'and')
  expect(await rest()).toEqual([])
  ptySessionRegistry.type(session, '\u0015')
  providerOverrideSettings.updateItem('claude', { resumeFlag: '' })
  expect(await rest()).toEqual([])
  providerOverrideSettings.resetItem('claude')
  // Only the clock is replaced, and it stands still a minute ahead, so that being shown is clearly
  // later than the typing before it.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  onTestFinished(() => void vi.useRealTimers())
  ptySessionRegistry.setShown(session, true)
  expect(await rest(Date.now())).toEqual([])
  ptySessionRegistry.setShown(session, false)
  // Being hidden counts as the end of a use. The clock stands still, so that use lies exactly at
  // the limit and still holds the agent back. The default limit, 1000 ms later, does not.
  expect(await rest(Date.now())).toEqual([])

  expect(await rest()).toEqual([id])
  // The session is gone, but the conversation stays, and that is what makes resuming possible.
  expect([ptySessionRegistry.get(session), talks().length]).toEqual([undefined, 1])
  await ensureConversationSession(project.id, 'review', id)
  // A resumed agent gets the id of the conversation as its last argument instead of the prompt, so
  // the script writes the id.
  await vi.waitFor(() => expect(prompts()).toContain(id))
})

test('a computer that wakes up gets a minute to find its network', async () => {
  const { id } = await create()
  // setTimeout is left out of the list and stays real, so only the clock and the intervals are in
  // the hands of the test.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  // Counts the questions for due automations, which are recognised by their filter on the next
  // run.
  const looks = () => accounts.requests.filter(({ path }) => path.includes('next_run_at=lte')).length
  localAutomationRunner.initialize()
  await vi.waitFor(() => expect(looks()).toBe(1))
  await makeDue(id, MONDAY)
  // Setting the clock fires no interval, just as in a sleeping computer. The first tick afterwards
  // notices the gap of eight hours and does not look, and the tick a minute later does.
  vi.setSystemTime(Date.now() + 8 * 3_600_000)
  vi.advanceTimersByTime(60_000)
  // Waiting for another request gives a look that the tick might have begun the time to show up in
  // the list.
  await automations.list()
  expect(looks()).toBe(1)
  vi.advanceTimersByTime(60_000)
  expect(await ended(1)).toMatchObject([{ status: 'completed', scheduledFor: MONDAY }])
})

test('a run that cannot start its agent says why, and leaves no conversation', async () => {
  expectLogged(/runAutomation: run failed/)
  allowLogged(/ProjectManager: error|TaskManager: failed/)
  storeTask(project.id, 'old')
  updateTask('old', { archived_at: '2026-01-01' })
  const moved = makeProject(root, 'moved')
  storeTask(moved.id, 'moved')
  // The folder goes after the project was stored, so the project is known but cannot be opened.
  rmSync(moved.path, { recursive: true })
  new TestRepository(project.path).git('branch', 'theirs')
  storeTask(project.id, 'theirs', { pullRequest: 1 })
  // Each pair holds what differs from the defaults of `create` and the reason that the history
  // must then give. The project is checked before the task, so 'elsewhere' fails on its project
  // although the task 'review' exists.
  const failures: [Partial<CreateAutomationInput>, RegExp][] = [
    [{ taskId: null }, /^No task configured for this automation\. Edit the automation and select a task\.$/],
    [{ taskId: 'deleted' }, /task was deleted/],
    [{ projectId: 'elsewhere' }, /^This computer does not have the project/],
    [{ taskId: 'old' }, /task "old" is archived/],
    [{ taskId: 'moved', projectId: moved.id }, /^The project "moved" could not be opened: /],
    [{ provider: 'amp' }, /^Amp is not installed/],
    [{ taskId: 'theirs' }, /^A stranger wrote this, .* To let it start all the same, press "Run" in the task\.$/],
  ]
  for (const [input, reason] of failures) {
    const { id } = await create(input)
    await automations.runNow(id)
    // `runNow` resolves once the run is recorded and before its agent has started, so the row is
    // there at once, but its failure has to be waited for.
    expect(await automations.listRuns(id)).toHaveLength(1)
    await vi.waitFor(async () => {
      expect(await automations.listRuns(id)).toMatchObject([{ status: 'failed', error: expect.stringMatching(reason) }])
    }, 10_000)
  }
  providerOverrideSettings.updateItem('claude', { extraArgs: '"' })
  await automations.runNow((await create()).id)
  // The seven runs of the table and this one make eight.
  const [last] = await ended(failures.length + 1)
  expect(last).toMatchObject({ status: 'failed', error: 'Unclosed quote.' })

  // As of another version, whose schedules this one cannot read.
  const { id: unreadable } = await create()
  const row = { schedule: '@reboot', next_run_at: MONDAY }
  // Written straight to the table, past the controller. The run must fail visibly, and the next
  // run becomes null, which no look for due times matches, so the failure does not repeat.
  await account.ask(client => client.from('automations').update(row).eq('id', unreadable).throwOnError())
  localAutomationRunner.initialize()
  await ended(failures.length + 2)
  expect(await automations.listRuns(unreadable)).toMatchObject([{ status: 'failed', scheduledFor: MONDAY }])
  expect((await automations.get(unreadable))?.nextRunAt).toBeNull()
  expect([talks(), getConversationsForTask(project.id, 'theirs')]).toEqual([[], []])
  // A failed run must not restore an archived task on the way.
  expect(findTask('old')?.archivedAt).toBeDefined()
  await expect(automations.runNow('unknown')).rejects.toThrow('Automation not found')
})

test('what is posted to a webhook starts its automations once, with the text in their prompt', async () => {
  await signIn(accounts.channelsUrl, accounts.key)
  const { id: webhookId, webhookUrl } = await automations.createWebhook({ name: 'CI' })
  const posted = { triggerType: 'webhook', webhookId, schedule: null } as const
  await create({ ...posted, prompt: 'P' })
  // The query of the service finds this one too, but its project is not on this computer, so no
  // run is made for it here.
  await create({ ...posted, prompt: 'Elsewhere', projectId: 'of another computer' })
  await automations.update({ id: (await create({ ...posted, prompt: 'Off' })).id, enabled: false })
  const info = vi.spyOn(log, 'info')
  const subscriptions = () => info.mock.calls.filter(call => JSON.stringify(call).includes('SUBSCRIBED')).length
  const open = vi.spyOn(await account.getSupabaseClient(), 'channel')
  // The second call replaces the first while that one is still waiting, so only one channel is
  // opened.
  await Promise.all([webhookTriggerService.initialize(), webhookTriggerService.initialize()])
  await vi.waitFor(() => expect(subscriptions()).toBe(1))
  // As when the service closes the channel.
  const [first] = open.mock.results
  // Leaving the channel reports CLOSED, whereupon the service opens another one after its pause.
  await (first!.value as RealtimeChannel).unsubscribe()
  await vi.waitFor(() => expect(subscriptions()).toBe(2))

  const post = (body: string) => fetch(webhookUrl, { method: 'POST', body })
  await post('{"a":1}')
  await ended(1)
  const text = 'P\n\n---\nWebhook payload recebido:\nBody:\n```json\n{\n  "a": 1\n}\n```'
  await vi.waitFor(() => expect(prompts()).toEqual([text]))

  // The service may announce an event again.
  const { data } = await account.ask(client => client.from('webhook_events').select().single().throwOnError())
  const { bindings } = open.mock.results.at(-1)!.value as RealtimeChannel
  // Hands the same row to the service a second time. If it were not recognised by its id, the
  // count of five further down, one run plus four, would come out as six.
  bindings.postgres_changes![0]!.callback({ new: data }, null, '')

  // Each of several posts counts, even if they arrive in the same moment.
  const nasty = `\u0003\u001b[201~\r"; touch ${root}/hacked; '$(touch ${root}/hacked)\`touch ${root}/hacked\`\n\0`
  await Promise.all([nasty, 'b', 'c', 'd'].map(post))
  expect(await ended(5)).toHaveLength(5)
  await vi.waitFor(() => expect(prompts()).toHaveLength(5))
  // This body is not valid JSON, so the prompt shows it as one JSON string, in which the control
  // characters are written as escapes.
  expect(prompts().some(prompt => prompt.includes(JSON.stringify(nasty)))).toBe(true)
  expect(existsSync(join(root, 'hacked'))).toBe(false)
})

test('runs and their ends are recorded later if the account cannot be reached', async () => {
  expectLogged(/failed to run an automation|could not insert run|could not be recorded yet/)
  const look = () => localAutomationRunner.initialize()
  const unclaimed = await create()
  await makeDue(unclaimed.id, MONDAY)
  accounts.disturb('PATCH /rest/v1/automations', 'cut')
  look()
  // The first PATCH comes from `makeDue`, the second is the runner moving the due time on, which
  // fails. Without that step no run may start.
  await vi.waitFor(() => expect(accounts.requests.filter(({ method }) => method === 'PATCH')).toHaveLength(2))
  expect(await automations.listAllRuns()).toEqual([])
  // Now the end of the run cannot be recorded at first. Later looks must catch up on it without
  // starting a second agent.
  accounts.disturb('PATCH /rest/v1/automation_runs', 'cut')
  await vi.waitFor(async () => {
    look()
    expect(await automations.listAllRuns()).toMatchObject([{ status: 'completed', scheduledFor: MONDAY }])
  })
  expect(talks()).toHaveLength(1)

  const unrecorded = await create()
  await makeDue(unrecorded.id, MONDAY)
  accounts.disturb('POST /rest/v1/automation_runs', 'cut')
  look()
  await ended(2)
  // Whether the lost insert arrived is unknown, so the run is recorded as failed and its agent is
  // not started, which leaves the one conversation from before.
  expect(await automations.listRuns(unrecorded.id)).toMatchObject([{ status: 'failed', scheduledFor: MONDAY }])
  expect(talks()).toHaveLength(1)
})

test('an automation works on an SSH host, which it connects to, and says when the host is away', async () => {
  expectLogged(/runAutomation: run failed/)
  // The agents of earlier runs are started again when the host is back, and it may go away just then.
  allowLogged(/SshConnectionManager/, /SshConversationProvider/)
  const sshd = await startSshd()
  onTestFinished(() => sshd.close())
  const there = makeProject(root, 'there', {}, saveConnection(sshd))
  storeTask(there.id, 'nightly')
  const { id } = await create({ projectId: there.id, taskId: 'nightly' })
  providerOverrideSettings.updateItem('claude', { cli: join(root, 'bin/claude') })
  const away = { status: 'failed', error: expect.stringMatching(/^The host of the project "there" cannot be reached/) }
  // The host is away once before the project was ever opened, and once after its connection had
  // been in use. The loop compares with `away` by identity, so both places hold the same object.
  const outcomes: object[] = [away, { status: 'completed' }, away, { status: 'completed' }]
  for (const [index, outcome] of outcomes.entries()) {
    if (outcome === away) await sshd.stop()
    else sshd.start()
    await automations.runNow(id)
    expect((await ended(index + 1))[0]).toMatchObject(outcome)
  }
  // As after a sleep: the connection is dead, but seems to be open until it has been silent for long.
  await sshd.freeze()
  await automations.runNow(id)
  // The run is already under way and waits on the silent connection. Cutting that makes its trial
  // command fail, after which it connects anew.
  await sshd.cut()
  expect((await ended(outcomes.length + 1))[0]).toMatchObject({ status: 'completed' })
  // Three of the five runs completed, and the two failed ones left no conversation.
  expect(getConversationsForTask(there.id, 'nightly').map(({ automationId }) => automationId)).toEqual([id, id, id])
  expect(taskManager.getPersistData('nightly')?.sshConnectionId).toBe('box')
  await vi.waitFor(() => expect(prompts()).toContain('Review the open pull requests'))
})
