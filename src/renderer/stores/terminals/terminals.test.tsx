import { cleanup, render } from '@testing-library/react'
import { autorun } from 'mobx'
import { useEffect } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { toastManager } from '../../core/toast/toast.ts'
import { disposeAllPtys } from '../pty/index.ts'
import { PaneSizingProvider, TerminalManagerStore, usePaneSizingContext } from './index.ts'
import { measureDimensions } from './measure.ts'
import { getPaneContainer, getTerminalsPaneSize, type PaneSizing } from './pane-sizing.tsx'
import { nextTerminalName } from './terminal-manager-store.ts'

let refused: string | undefined
/** Delays the answer to a request. */
let held: { channel: string; until: Promise<void> } | undefined
const invoke = vi.fn(async (channel: string, ...args: any[]): Promise<unknown> => {
  if (channel === held?.channel) await held.until
  if (channel === refused) throw new Error('no shell')
  if (channel === 'terminals.getTerminalsForTask') return [{ id: 'a', projectId: 'p', taskId: 't', name: 'Terminal 1' }]
  if (channel === 'terminals.createTerminal') return { ...args[0], ssh: false }
  return channel === 'pty.subscribe'
    ? { success: true, data: { buffer: '', resizes: [], openQuestions: '' } }
    : undefined
})
const asked = (channel: string) => invoke.mock.calls.filter(([name]) => name === channel).map(([, ...args]) => args)

beforeEach(() => {
  refused = undefined
  held = undefined
  invoke.mockClear()
  Object.defineProperty(document, 'fonts', { value: { load: () => Promise.resolve() }, configurable: true })
  vi.stubGlobal('tolvan', { invoke, eventSend: () => {}, eventOn: () => () => {} })
  return disposeAllPtys
})
afterEach(cleanup)

async function open() {
  const manager = new TerminalManagerStore('p', 't')
  await manager.load()
  return manager
}
const names = (manager: TerminalManagerStore) => [...manager.terminals.values()].map(({ data }) => data.name)

test('a task’s terminals load when they are first observed, and disappear with their shells', async () => {
  refused = 'terminals.getTerminalsForTask'
  const manager = new TerminalManagerStore('p', 't')
  autorun(() => manager.terminals.size)()
  await vi.waitFor(() => expect(asked('terminals.getTerminalsForTask')).toHaveLength(1))
  await expect(manager.load()).rejects.toThrow('no shell')
  expect(manager.isLoaded).toBe(false)
  refused = undefined
  await manager.load()
  await vi.waitFor(() => expect(manager.terminals.get('a')?.session.status).toBe('ready'))
  await manager.createDefaultTerminal('b')
  expect([names(manager), manager.isLoaded]).toEqual([['Terminal 1', 'Terminal 2'], true])
  manager.dispose()
})

test('a terminal whose shell cannot start is removed, and the error is shown', async () => {
  const manager = await open()
  const say = vi.spyOn(toastManager, 'add')
  refused = 'terminals.createTerminal'
  const made = manager.createTerminal({ id: 'b', projectId: 'p', taskId: 't', name: 'Mine' })
  expect(names(manager)).toEqual(['Terminal 1', 'Mine'])
  await expect(made).rejects.toThrow('no shell')
  expect(names(manager)).toEqual(['Terminal 1'])
  expect(asked('terminals.deleteTerminal')).toEqual([[{ projectId: 'p', taskId: 't', terminalId: 'b' }]])
  expect(say.mock.lastCall![0]).toMatchObject({ title: 'Failed to open a terminal', description: 'no shell' })
  manager.dispose()
})

test('a terminal that is deleted while it is being created is deleted afterwards', async () => {
  const manager = await open()
  let goOn = () => {}
  held = { channel: 'terminals.createTerminal', until: new Promise(resolve => (goOn = resolve)) }
  const made = manager.createTerminal({ id: 'b', projectId: 'p', taskId: 't', name: 'Mine' })
  const deleted = manager.deleteTerminal('b')
  await new Promise(resolve => setTimeout(resolve))
  expect([names(manager), asked('terminals.deleteTerminal')]).toEqual([['Terminal 1'], []])
  goOn()
  await Promise.all([made, deleted])
  expect([names(manager), asked('terminals.deleteTerminal').length]).toEqual([['Terminal 1'], 1])
  manager.dispose()
})

test('a rejected change is undone, and the terminal keeps its text', async () => {
  const manager = await open()
  const store = manager.terminals.get('a')!
  refused = 'terminals.renameTerminal'
  await expect(manager.renameTerminal('a', 'New')).rejects.toThrow('no shell')
  refused = 'terminals.deleteTerminal'
  await expect(manager.deleteTerminal('a')).rejects.toThrow('no shell')
  expect([manager.terminals.get('a'), names(manager)]).toEqual([store, ['Terminal 1']])
  await manager.deleteTerminal('unknown')
  expect(asked('terminals.deleteTerminal')).toHaveLength(1)
  manager.dispose()
})

test.each([
  [[], 1],
  [['Terminal 1', 'Terminal 3'], 2],
  [['Terminal 01', 'terminal 2', 'Terminal 2a', 'Terminal 2 (copy)'], 2],
])('beside %j the next number is %i', (taken, number) => expect(nextTerminalName(taken)).toBe(`Terminal ${number}`))

test.each([
  ['1000px', '400px', [10, 20, 15], { cols: 98, rows: 20 }],
  ['612.75px', '100.9px', [4, 4], { cols: 153, rows: 25 }],
  ['5px', '10px', [10, 20, 15], { cols: 2, rows: 1 }],
  ['100px', '0px', [10, 20], null],
  ['100px', 'auto', [10, 20], null],
  ['100px', '100px', [0, 20], null],
] as const)('a pane of %s by %s holds cells', (width, height, [cellWidth, cellHeight, scrollbar], size) => {
  const pane = document.body.appendChild(document.createElement('div'))
  vi.spyOn(globalThis, 'getComputedStyle').mockReturnValueOnce({ width, height } as CSSStyleDeclaration)
  expect(measureDimensions(pane, cellWidth, cellHeight, scrollbar)).toEqual(size)
  pane.remove()
})

test('all sessions of a pane get its size once it has stopped changing', () => {
  vi.useFakeTimers()
  let sizing: PaneSizing | null = null
  function Inside() {
    const context = usePaneSizingContext()
    useEffect(() => void (sizing = context), [context])
    return null
  }
  const pane = (...sessionIds: string[]) => (
    <PaneSizingProvider paneId="conversations" sessionIds={sessionIds}>
      <Inside />
    </PaneSizingProvider>
  )
  const { rerender, unmount } = render(pane('a', 'b'))
  expect([getPaneContainer('conversations') !== null, getTerminalsPaneSize()]).toEqual([true, undefined])
  for (const cols of [80, 90, 100]) sizing!.reportDimensions(cols, 0)
  vi.advanceTimersByTime(59)
  expect([asked('pty.resize'), sizing!.getCurrentDimensions()]).toEqual([[], null])
  vi.advanceTimersByTime(1)
  expect(asked('pty.resize')).toEqual([
    ['a', 100, 1],
    ['b', 100, 1],
  ])
  rerender(pane('b', 'c'))
  expect(asked('pty.resize').slice(2)).toEqual([['c', 100, 1]])
  sizing!.reportDimensions(50, 50)
  unmount()
  vi.advanceTimersByTime(100)
  expect([asked('pty.resize').length, getPaneContainer('conversations')]).toEqual([3, null])
  vi.useRealTimers()
})
