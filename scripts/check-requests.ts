// Reports requests and events that the window does not use. Those that stay nevertheless are listed here, and an entry
// that is not needed any more is reported too.
import { globSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'

import { rpcRouter } from '../src/main/router.ts'

const root = resolve(import.meta.dirname, '..')
const read = (file: string) => readFileSync(join(root, file), 'utf8')

/** What the main process offers beyond the present needs of the window. */
const UNUSED = [
  'account.validateSession',
  'account.updateWorkMode',
  'account.saveOnboardingAnswers',
  'account.saveConsultingLead',
  'app.clipboardWriteText',
  'appSettings.getAll',
  'appSettings.resetField',
  'providerSettings.getAll',
  'providerSettings.getItem',
  'providerSettings.resetAll',
  'repository.getBranches',
  'repository.getRemotes',
  'repository.renameBranch',
  'repository.fetchPrForReview',
  'fs.searchFiles',
  'fs.fileExists',
  'fs.getProjectConfig',
  'fs.saveProjectConfig',
  'fs.saveAttachment',
  'pty.kill',
  'ssh.disconnect',
  'ssh.getState',
  'projects.getLocalProjectByPath',
  'projects.getSshProjectByPath',
  'projects.getProjectBootstrapStatus',
  'tasks.updateTaskStatus',
  'conversations.getConversations',
  'git.getStatus',
  'git.getStagedChanges',
  'git.getUnstagedChanges',
  'git.getCurrentBranch',
  'git.getFileAtHead',
  'git.getFileDiff',
  'git.stageFile',
  'git.unstageFile',
  'git.revertFile',
  'git.revertAllFiles',
  'git.softReset',
  'git.getLatestCommit',
  'git.getCommitFiles',
  'git.getCommitFileDiff',
  'dependencies.get',
  'dependencies.getByCategory',
  'dependencies.probe',
  'update.openLatest',
  'update.getReleaseNotes',
  'github.isAuthenticated',
  'github.getUser',
  'github.storeToken',
  'github.getRepositories',
  'github.deleteRepository',
  'github.validateRepoName',
  'github.checkRepositoryExists',
  'github.createNewProject',
  'issues.checkAllConnections',
  'gitlab.checkConnection',
  'forgejo.checkConnection',
  'jira.checkConnection',
  'linear.checkConnection',
  'plain.checkConnection',
  'featurebase.checkConnection',
  'pullRequests.getPullRequestsForTask',
  'pullRequests.getPullRequestFiles',
  'viewState.del',
  'skills.removeAssignment',
  'automations.get',
  'automations.registerHost',
  'automations.deleteHost',
  'automations.previewSchedule',
  'automations.isValidSchedule',
  'appPasteChannel',
  'agentSessionExitedChannel',
  'githubAuthSuccessChannel',
  'githubAuthErrorChannel',
  'githubAuthCancelledChannel',
  'planEventChannel',
]

const requests = Object.entries(rpcRouter).flatMap(([namespace, controller]) =>
  Object.keys(controller).map(method => `${namespace}.${method}`),
)
// Read as text: an import of the whole module would hide unused events from the search for unused code.
const events = [...read('src/shared/events.ts').matchAll(/^export const (\w+)/gm)].map(([, name = '']) => name)

const faults: string[] = []
const used = new Set<string>()
for (const file of globSync('src/renderer/**/*.{ts,tsx}', { cwd: root })) {
  if (/\.test\.tsx?$|[\\/]test(ing|-[^\\/]*)\.ts$|core[\\/]rpc[\\/]/.test(file)) continue
  const code = read(file)
    .replaceAll(/\/\*\*?\s[^]*?\*\/|(?<=^|\s)\/\/\s.*/gm, '')
    .replaceAll(/^import\s[^'"]*['"].*/gm, '')
  for (const [, namespace, method] of code.matchAll(/(?<![\w$.'"/-])rpc\b(?:\s*\.\s*(\w+)\s*\.\s*(\w+))?/g)) {
    if (method) used.add(`${namespace}.${method}`)
    else faults.push(`${file}: write requests as rpc.<namespace>.<method>, so that their use can be seen`)
  }
  for (const [, name = ''] of code.matchAll(/(?<![\w$.])events\s*\.\s*(?:on|once|emit)\(\s*(\w*)/g)) {
    if (events.includes(name)) used.add(name)
    else faults.push(`${file}: name the event in the call of events.on, so that its use can be seen`)
  }
}

const known = new Set([...requests, ...events])
for (const name of known) if (!used.has(name) && !UNUSED.includes(name)) faults.push(`The window does not use ${name}`)
for (const name of UNUSED) {
  if (!known.has(name)) faults.push(`scripts/check-requests.ts lists ${name}, which does not exist`)
  else if (used.has(name)) faults.push(`scripts/check-requests.ts lists ${name}, which the window uses`)
}

for (const fault of faults) console.error(fault)
process.exitCode = faults.length > 0 ? 1 : 0
