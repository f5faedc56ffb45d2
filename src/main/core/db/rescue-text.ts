import type { Rescue } from './rescue.ts'

/** What a person knows of the tables. All others are filled again by themselves. */
const NAMES: Record<string, [one: string, several: string]> = {
  projects: ['project', 'projects'],
  tasks: ['task', 'tasks'],
  conversations: ['conversation', 'conversations'],
  terminals: ['terminal', 'terminals'],
  editor_buffers: ['file with unsaved changes', 'files with unsaved changes'],
  ssh_connections: ['SSH connection', 'SSH connections'],
  app_secrets: ['password or token', 'passwords or tokens'],
  app_settings: ['group of settings', 'groups of settings'],
  kv: ['other entry, such as prompts or open tabs', 'other entries, such as prompts or open tabs'],
}

const count = (table: string, number: number) => `${number} ${NAMES[table]![number === 1 ? 0 : 1]}`

/** Says what a rescued database contains, and what is missing. */
export function describeRescue({ tables, lostProjects }: Rescue): string {
  const kept = ['projects', 'tasks'].map(table => count(table, tables.get(table)?.kept ?? 0)).join(' and ')
  const missing = Object.keys(NAMES).flatMap(table => {
    const { lost = 0, isUncertain = false } = tables.get(table) ?? {}
    if (lost === 0 && !isUncertain) return []
    const text = isUncertain ? `at least ${count(table, Math.max(lost, 1))}` : count(table, lost)
    return table === 'projects' && lostProjects.length > 0 ? `${text} (${lostProjects.join(', ')})` : text
  })
  return `${kept}. ${missing.length > 0 ? `Missing: ${missing.join('; ')}.` : 'Nothing of yours is missing.'}`
}
