// Replaces the main process for the components on this page.
import type { Bridge } from '#shared/bridge.ts'
import type { DependencyState } from '#shared/dependencies.ts'

/**
 * Only id and status differ between the agents; the other fields hold the same neutral values for
 * all of them.
 */
const agent = (id: string, status: DependencyState['status']): DependencyState => ({
  id,
  category: 'agent',
  status,
  version: null,
  path: null,
  checkedAt: 0,
})

/**
 * Mutable state of the page: dependencies.install replaces an entry here, and later
 * dependencies.getAll calls return this same object with the change in it. A reload restores codex
 * to missing.
 */
const dependencies: Record<string, DependencyState> = {
  claude: agent('claude', 'available'),
  gemini: agent('gemini', 'available'),
  opencode: agent('opencode', 'available'),
  codex: agent('codex', 'missing'),
}

const project = { name: 'lantern', description: null as string | null, tags: ['frontend', 'offline'] }

/** Two trackers are connected; each has issues of its own. */
const TRACKERS = ['linear', 'jira']
/**
 * Identifiers are given before the filter runs, so a search does not renumber the issues: the term
 * "print" with jira leaves just KET-3.
 */
const issues = (provider: string, term = '') =>
  ['Drafts are lost', 'Sessions end too early', 'Print styles']
    .map((title, index) => ({
      provider,
      identifier: `${provider === 'jira' ? 'KET' : 'LAN'}-${index + 1}`,
      title,
      url: `https://example.org/${provider}/${index + 1}`,
      status: ['In Progress', 'Done', 'Backlog'][index],
      fetchedAt: '',
    }))
    .filter(({ title }) => title.toLowerCase().includes(term.toLowerCase()))

/**
 * Keyed by channel name. The never[] parameters let each handler declare its own argument types;
 * in return the caller has to cast what it passes.
 */
const ANSWERS: Record<string, (...args: never[]) => unknown> = {
  'projects.getProjectMeta': () => project,
  'projects.updateProjectMeta': () => ({ success: true }),
  'projects.getAllTags': () => ['backend', 'frontend', 'offline'],
  'ssh.getConnections': () => [{ id: 'build', name: 'Build host' }],
  'ssh.listFiles': ({ path }: { path: string }) => ({
    path,
    entries: [
      { path: `${path}/lantern`, name: 'lantern', type: 'directory', size: 0 },
      { path: `${path}/notes.md`, name: 'notes.md', type: 'file', size: 512 },
    ],
  }),
  'github.getStatus': () => ({ authenticated: false, user: null, tokenSource: null }),
  'issues.checkConnection': (provider: string) => ({ connected: TRACKERS.includes(provider) }),
  'issues.listIssues': (provider: string) => ({ success: true, issues: issues(provider) }),
  'issues.searchIssues': (provider: string, { searchTerm }: { searchTerm: string }) => ({
    success: true,
    issues: issues(provider, searchTerm),
  }),
  'dependencies.getAll': () => dependencies,
  'dependencies.install': (id: string) => {
    // An agent that is already available succeeds unchanged, codex becomes available first, and an
    // id without an entry gets the no-install-command error.
    if (id === 'codex') dependencies[id] = agent(id, 'available')
    return dependencies[id]
      ? { success: true, data: dependencies[id] }
      : { success: false, error: { type: 'no-install-command', id } }
  },
}

const bridge: Bridge = {
  // A channel without an entry resolves to null instead of rejecting, so a component that calls
  // one still gets an answer.
  invoke: (channel, ...args) => Promise.resolve(ANSWERS[channel]?.(...(args as never[])) ?? null),
  eventSend: () => {},
  // Subscribing returns a function that does nothing, so callers can unsubscribe as usual; no
  // event is ever delivered.
  eventOn: () => () => {},
  getPathForFile: () => Promise.resolve(''),
}
// Happens on import. main.tsx imports this module ahead of the renderer modules, so the global is
// already there while those are evaluated, dependencies.start() in agents.tsx included.
Object.assign(globalThis, { tolvan: bridge })
