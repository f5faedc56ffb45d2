import { beforeEach, expect, test, vi } from 'vitest'

const invoke = vi.fn<(channel: string, ...args: unknown[]) => Promise<unknown>>()
const count = (channel: string) => invoke.mock.calls.filter(([name]) => name === channel).length
const captured = () =>
  vi.waitFor(() => {
    const calls = invoke.mock.calls.filter(([name]) => name === 'telemetry.capture')
    expect(calls).not.toEqual([])
    invoke.mockClear()
    return calls.map(([, event]) => event)
  })

let telemetry: typeof import('./index.ts')
beforeEach(async () => {
  invoke.mockReset().mockImplementation(() => Promise.resolve({ status: { session_id: 's1' } }))
  vi.stubGlobal('tolvan', { invoke })
  vi.resetModules()
  telemetry = await import('./index.ts')
})

test('an event carries the current place and scope, which override its own properties', async () => {
  const { captureTelemetry, setTelemetryTaskScope, focusTracker } = telemetry
  focusTracker.initialize({ view: 'home' })
  focusTracker.initialize({ view: 'too late' })
  captureTelemetry('pr_merged', { project_id: 'own', strategy: 'squash' })
  setTelemetryTaskScope({ projectId: 'p', taskId: 't' })
  expect(await captured()).toEqual([
    {
      event: 'pr_merged',
      properties: {
        active_view: 'home',
        active_main_panel: null,
        focused_region: null,
        strategy: 'squash',
        project_id: 'p',
        task_id: 't',
        conversation_id: undefined,
        session_id: 's1',
      },
    },
  ])
})

test('only a real move is reported, with the previous place', async () => {
  const { focusTracker } = telemetry
  expect(focusTracker.transition({ view: 'task', mainPanel: 'editor' }, 'navigation')).toBeNull()
  expect(focusTracker.transition({ mainPanel: 'editor' }, 'panel_switch')).toBeNull()
  const move = focusTracker.transition({ view: 'home', mainPanel: null, focusedRegion: null }, 'navigation')
  expect(move?.previous).toEqual({ view: 'task', mainPanel: 'editor', focusedRegion: null })
  const left = { view: 'task', main_panel: 'editor', focused_region: null, trigger: 'navigation', active_view: 'task' }
  expect(await captured()).toMatchObject([{ event: 'focus_changed', properties: left }])
})

test('the session id is requested once, and again only after a failure', async () => {
  invoke.mockRejectedValueOnce(new Error('not yet'))
  const asked: number[] = []
  for (const [events, told] of [
    [['a', 'b'], 2],
    [['c'], 3],
    [['d'], 4],
  ] as const) {
    for (const event of events) telemetry.captureTelemetry(event)
    await vi.waitFor(() => expect(count('telemetry.capture')).toBe(told))
    asked.push(count('telemetry.getStatus'))
  }
  expect(asked).toEqual([1, 2, 2])
})
