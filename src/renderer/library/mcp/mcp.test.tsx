import '../../../../tests/support/still-page.ts'
import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react'
import { runInAction } from 'mobx'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import type { McpCatalogEntry, McpServer } from '#shared/mcp.ts'
import type { Project } from '#shared/projects.ts'
import { err, ok } from '#shared/result.ts'

import { ModalRenderer } from '../../core/modal-host/index.ts'
import { createModal, modalRegistry, modalStore } from '../../core/modals/index.ts'
import { queryClient } from '../../core/query-cache/index.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { Toaster } from '../../core/toast/index.ts'
import { appState } from '../../stores/app-state/index.ts'
import { createUnmountedProject } from '../../stores/projects/project-store.ts'
import { McpView } from './index.ts'
import { McpModal } from './mcp-dialog.tsx'

modalRegistry.mcpServerModal = createModal(McpModal)
modalRegistry.confirmActionModal = createModal(({ description, confirmLabel, onSuccess }) => (
  <button onClick={() => onSuccess()}>{`${description} ${confirmLabel}`}</button>
))

const exa: McpCatalogEntry = {
  key: 'exa',
  name: 'Exa AI',
  description: 'Web search',
  defaultConfig: { command: 'npx', args: ['-y', 'exa'], env: { EXA_API_KEY: 'YOUR_API_KEY', MODE: 'fast' } },
  credentialKeys: [{ key: 'EXA_API_KEY', required: true }],
}
const mine: McpServer = {
  name: 'my-tables',
  transport: 'stdio',
  command: 'tables',
  env: { DEBUG: '', TOKEN: 'x' },
  providers: ['codex'],
}
const main = connectMainProcess({
  'mcp.getProviders': () =>
    ok([
      { id: 'claude', name: 'Claude Code', installed: true, supportsHttp: true },
      { id: 'codex', name: 'Codex', installed: true, supportsHttp: false },
    ]),
})

beforeEach(() => {
  cleanup()
  modalStore.closeModal()
  queryClient.clear()
  main.answers['mcp.loadAll'] = () => ok({ installed: [mine], catalog: [exa] })
  main.answers['mcp.saveServer'] = () => ok()
  render(
    <QueryClientProvider client={queryClient}>
      <McpView />
      <ModalRenderer />
      <Toaster />
    </QueryClientProvider>,
  )
})

const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))
const type = (name: string, value: string) =>
  fireEvent.change(screen.getByRole('textbox', { name }), { target: { value } })
const saved = () =>
  vi.waitFor(() => expect(modalStore.isOpen).toBe(false)).then(() => main.asked('mcp.saveServer').at(-1)![0])
const open = async (name: string) => {
  fireEvent.click(await screen.findByRole('button', { name }))
  const dialog = await screen.findByRole('dialog')
  await within(dialog).findByRole('button', { name: 'Codex' })
}

test('a server from the catalog asks for the person’s own keys, and can be added without them', async () => {
  await open('Exa AI')
  const key = screen.getByRole<HTMLInputElement>('textbox', { name: 'Value of EXA_API_KEY' })
  expect([key.value, key.placeholder]).toEqual(['', 'Required'])
  press('Claude Code')
  press('Add')
  expect(await saved()).toEqual({
    name: 'exa',
    transport: 'stdio',
    command: 'npx',
    args: ['-y', 'exa'],
    env: { MODE: 'fast' },
    providers: ['claude'],
  })
})

test('a server of projects shows no agent, and a whole command line or half an address gets a hint', async () => {
  main.answers['mcp.loadAll'] = () => ok({ installed: [mine, { ...mine, name: 'b', projectIds: ['p'] }], catalog: [] })
  await queryClient.invalidateQueries()
  await screen.findByRole('button', { name: 'b' })
  expect(screen.getAllByTitle('Codex')).toHaveLength(1)
  await open('my-tables')
  const withHint = (field: string, hint: RegExp, texts: string[]) =>
    texts.filter(text => {
      type(field, text)
      return screen.queryByText(hint) !== null
    })
  const commands = ['npx', 'npx -y my-server', '/opt/My Tools/tables']
  expect(withHint('Command', /Its arguments go below/, commands)).toEqual(['npx -y my-server'])
  press('http')
  const halves = ['mcp.test', 'mcp.test:80/a', 'localhost:3000']
  const addresses = ['https', 'https://mcp.test/a.b', 'http://localhost:3000', '${ADDRESS}/mcp', ...halves]
  expect(withHint('URL', /whole address/, addresses)).toEqual(halves)
  press('Cancel')
})

test('changing a server keeps its variables without a value, and a new one can be typed at once', async () => {
  await open('my-tables')
  type('Command', 'tables2')
  press('+ Add env var')
  fireEvent.change(document.activeElement!, { target: { value: 'MODE' } })
  type('Value of MODE', 'fast')
  press('Save')
  expect(await saved()).toEqual({ ...mine, command: 'tables2', env: { ...mine.env, MODE: 'fast' } })
  // What it was before tells which changes are the person's.
  expect(main.asked('mcp.saveServer').at(-1)![1]).toEqual(mine)
})

test.each([
  ['', ['-e', 'a\nb', '', 'c']],
  ['-p\na\nb\n\nc', ['-p', 'a\nb', '', 'c']],
  ['-e\na\nb\n\nc\n\nd', ['-e', 'a\nb', '', 'c', 'd']],
  ['-e\na\nb\n\nx\ny', ['-e', 'a\nb', '', 'x', 'y']],
  ['\n ', undefined],
])('arguments that are empty or have several lines stay whole while others are changed to %j', async (text, args) => {
  const before = ['-e', 'a\nb', '', 'c']
  main.answers['mcp.loadAll'] = () => ok({ installed: [{ ...mine, args: before }], catalog: [] })
  await queryClient.invalidateQueries()
  await open('my-tables')
  if (text) type('Arguments (one per line)', text)
  press('Save')
  expect((await saved()).args).toEqual(args)
})

test('typed changes come back after a click beside the dialog, until they are cancelled or the server is another', async () => {
  const command = () => screen.getByRole<HTMLInputElement>('textbox', { name: 'Command' }).value
  const close = () => {
    act(() => modalStore.closeModal())
    return vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  }
  await open('my-tables')
  type('Command', 'typed')
  await close()
  await open('my-tables')
  expect(command()).toBe('typed')
  press('Cancel')
  await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  await open('my-tables')
  expect(command()).toBe('tables')
  type('Command', 'typed')
  await close()
  main.answers['mcp.loadAll'] = () => ok({ installed: [{ ...mine, command: 'changed' }], catalog: [] })
  await queryClient.invalidateQueries()
  await open('my-tables')
  expect(command()).toBe('changed')
})

test('a server can be taken from its last agent, which removes it, also where no new one could be added', async () => {
  const docs: McpServer = { name: 'docs', transport: 'http', url: 'https://docs.test', providers: ['codex'] }
  main.answers['mcp.loadAll'] = () => ok({ installed: [docs, { ...docs, projectIds: ['p'] }], catalog: [] })
  main.answers['mcp.removeServer'] = () => ok()
  await queryClient.invalidateQueries()
  const [card] = await screen.findAllByRole('button', { name: 'docs' })
  fireEvent.click(card!)
  fireEvent.click(await screen.findByRole('button', { name: 'Codex' }))
  press('Save')
  fireEvent.click(await screen.findByRole('button', { name: /from all agents.* Remove$/ }))
  await vi.waitFor(() => expect(main.asked('mcp.removeServer')).toEqual([[docs]]))
})

test('a refused server stays in its dialog, with the reason', async () => {
  main.answers['mcp.saveServer'] = () => err('Invalid server name: "my server"')
  await open('Custom MCP')
  type('Server Name', 'my server')
  type('URL', 'https://example.com')
  screen.getByText(/can only have letters/)
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Codex' }).disabled).toBe(true)
  press('Claude Code')
  press('Add')
  await screen.findByText('Invalid server name: "my server"')
  expect(screen.getByRole<HTMLInputElement>('textbox', { name: 'URL' }).value).toBe('https://example.com')
  main.answers['mcp.saveServer'] = () => ok()
  type('Server Name', 'my-tables')
  await screen.findByText('Replaces your server of this name.')
  press('Add')
  expect(await saved()).toMatchObject({ name: 'my-tables', transport: 'http', url: 'https://example.com' })
})

test('agents that cannot use a web address are dropped when the transport changes', async () => {
  await open('my-tables')
  const codex = screen.getByRole<HTMLButtonElement>('button', { name: 'Codex' })
  press('http')
  expect([codex.disabled, codex.getAttribute('aria-pressed')]).toEqual([true, 'false'])
  press('stdio')
  expect([codex.disabled, codex.getAttribute('aria-pressed')]).toEqual([false, 'false'])
})

test('only projects whose agents would get the server can be chosen', async () => {
  const { projects } = appState.projects
  const add = (project: Partial<Project>) =>
    projects.set(project.id!, createUnmountedProject({ name: project.id, ...project } as Project, 'idle'))
  runInAction(() => {
    add({ id: 'here', type: 'local' })
    add({ id: 'far', type: 'ssh' })
    add({ id: 'taken', type: 'ssh' })
  })
  onTestFinished(() => runInAction(() => projects.clear()))
  main.answers['mcp.loadAll'] = () => ok({ installed: [{ ...mine, projectIds: ['taken'] }], catalog: [] })
  await queryClient.invalidateQueries()
  await open('my-tables')
  const isDisabled = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name }).disabled
  // One that was chosen before can still be given up.
  expect(['here', 'far', 'taken'].map(isDisabled)).toEqual([false, true, false])
  screen.getByText(/projects there are disabled/)
})

test('servers that could not be loaded are not shown as missing', async () => {
  await screen.findByRole('button', { name: 'my-tables' })
  cleanup()
  queryClient.clear()
  main.answers['mcp.loadAll'] = () => err('The file is locked')
  render(<McpView />, { wrapper: props => <QueryClientProvider client={queryClient} {...props} /> })
  expect((await screen.findByRole('alert')).textContent).toContain('The file is locked')
  main.answers['mcp.loadAll'] = () => ok({ installed: [], catalog: [exa] })
  press('Try again')
  await screen.findByRole('button', { name: 'Exa AI' })
})
