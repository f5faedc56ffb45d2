// Stands in for the main process: what the pieces on this page ask it.
import type { Bridge } from '#shared/bridge.ts'
import type { DependencyState } from '#shared/dependencies.ts'

const agent = (id: string, status: DependencyState['status']): DependencyState => ({
  id,
  category: 'agent',
  status,
  version: null,
  path: null,
  checkedAt: 0,
})

const dependencies: Record<string, DependencyState> = {
  claude: agent('claude', 'available'),
  gemini: agent('gemini', 'available'),
  opencode: agent('opencode', 'available'),
  codex: agent('codex', 'missing'),
}

const project = { name: 'lantern', description: null as string | null, tags: ['frontend', 'offline'] }

const ANSWERS: Record<string, (...args: never[]) => unknown> = {
  'projects.getProjectMeta': () => project,
  'projects.updateProjectMeta': () => ({ success: true }),
  'projects.getAllTags': () => ['backend', 'frontend', 'offline'],
  'ssh.getConnections': () => [{ id: 'build', name: 'Build host' }],
  'ssh.listFiles': ({ path }: { path: string }) => [
    { path: `${path}/lantern`, name: 'lantern', type: 'directory', size: 0 },
    { path: `${path}/notes.md`, name: 'notes.md', type: 'file', size: 512 },
  ],
  'dependencies.getAll': () => dependencies,
  'dependencies.install': (id: string) => {
    if (id === 'codex') dependencies[id] = agent(id, 'available')
    return dependencies[id]
      ? { success: true, data: dependencies[id] }
      : { success: false, error: { type: 'no-install-command', id } }
  },
}

const bridge: Bridge = {
  invoke: (channel, ...args) => Promise.resolve(ANSWERS[channel]?.(...(args as never[])) ?? null),
  eventSend: () => {},
  eventOn: () => () => {},
  getPathForFile: () => Promise.resolve(''),
}
Object.assign(globalThis, { tolvan: bridge })
