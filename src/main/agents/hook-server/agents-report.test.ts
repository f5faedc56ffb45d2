import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { beforeEach, expect, test, vi } from 'vitest'

import type { AgentEvent } from '#shared/agent-event.ts'
import { agentEventChannel } from '#shared/events.ts'

import { TestRepository } from '../../../../tests/support/repositories.ts'
import { db, run } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { events } from '../../core/events/index.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
import { LocalConversationProvider } from '../sessions/index.ts'
import { testConversation } from '../sessions/testing.ts'
import { agentHookService } from './index.ts'

beforeEach(freshDatabase)

/** Runs the hooks in its settings as Claude Code does. */
const HOOKED_AGENT = `#!${process.execPath}
const { hooks } = JSON.parse(require('node:fs').readFileSync('.claude/settings.local.json', 'utf8'))
const fire = (hook, body) =>
  require('node:child_process').execSync(hooks[hook][0].hooks[0].command, { input: JSON.stringify(body) })
fire('Notification', { notification_type: 'permission_prompt' })
fire('Stop', { last_assistant_message: 'Done' })
setInterval(() => {}, 1000)
`
const ASKING_AGENT = `#!/bin/sh
printf 'Allow this command? '
exec cat
`

test('agents with hooks and agents without both report their state', async () => {
  const home = mkdtempSync(join(tmpdir(), 'tolvan-agents-report-'))
  const taskPath = join(home, 'task')
  const programs = join(home, 'bin')
  mkdirSync(programs)
  TestRepository.create(taskPath)
  writeFileSync(join(programs, 'claude'), HOOKED_AGENT, { mode: 0o755 })
  writeFileSync(join(programs, 'goose'), ASKING_AGENT, { mode: 0o755 })
  vi.stubEnv('HOME', home)
  vi.stubEnv('PATH', `${programs}:/usr/bin:/bin`)

  run(db.insertInto('projects').values({ id: 'p', name: 'p', path: home }))
  run(db.insertInto('tasks').values({ id: 't', project_id: 'p', name: 't', status: 'todo' }))
  const heard: string[] = []
  vi.spyOn(events, 'emit').mockImplementation((channel: { name: string }, data?: unknown) => {
    if (channel !== agentEventChannel) return
    const { conversationId, source, type, payload } = (data as { event: AgentEvent }).event
    heard.push([conversationId, source, type, payload.notificationType].join(' ').trim())
  })
  const ctx = new LocalExecutionContext()
  const provider = new LocalConversationProvider({ projectId: 'p', taskId: 't', taskPath, ctx })
  await agentHookService.initialize()
  try {
    for (const providerId of ['claude', 'goose'] as const) {
      run(db.insertInto('conversations').values({ id: providerId, project_id: 'p', task_id: 't', title: 'c' }))
      await provider.startSession(testConversation(providerId, { providerId }))
    }
    await vi.waitFor(() => expect(heard).toHaveLength(3))
    expect(heard.toSorted()).toEqual([
      'claude hook notification permission_prompt',
      'claude hook stop',
      'goose classifier notification permission_prompt',
    ])
  } finally {
    await provider.destroyAll()
    agentHookService.dispose()
    vi.unstubAllEnvs()
    rmSync(home, { recursive: true })
  }
})
