import { writeFile } from 'node:fs/promises'

import { AGENTS } from '#shared/agent-catalog/index.ts'

import { changeFolderFile, ConfigText, excludeFromGit, gitPath, readText } from '../../agents/config-files/index.ts'
import type { ProjectFolder } from '../../agents/sessions/index.ts'
import { LocalFileSystem } from '../../host/fs/index.ts'

const KEY = 'enabledMcpjsonServers'

/**
 * Lets Claude Code use these servers of the folder's `.mcp.json` without a question, and none that were allowed by this
 * function before. Claude Code goes only by the names.
 */
export async function allowForClaude({ taskPath, ctx, writeOwnFiles }: ProjectFolder, names: string[]): Promise<void> {
  // Git deletes this list together with the worktree.
  const list = await gitPath(ctx, taskPath, 'tolvan-mcp-approvals')
  const before = ((await readText(list)) ?? '').split('\n').filter(Boolean)
  if (before.length === 0 && names.length === 0) return
  const path = AGENTS.claude.hookFile
  const files = new LocalFileSystem(taskPath)
  const isNew = !(await files.exists(path))
  // The names stay on the list until they are gone.
  await writeFile(list, [...new Set([...before, ...names])].join('\n'))
  await changeFolderFile({ files, ctx, writeOwnFiles }, path, text => withServers(text, before, names), {
    keepTracked: true,
    prepare: async () => isNew && excludeFromGit(ctx, taskPath, [path]),
  })
  await writeFile(list, names.join('\n'))
}

function withServers(text: string, before: string[], names: string[]): string {
  const settings = new ConfigText(text, 'json')
  const listed = settings.value[KEY]
  const own = new Set<unknown>([...before, ...names])
  const allowed = [...(Array.isArray(listed) ? listed.filter(name => !own.has(name)) : []), ...names]
  return settings.withValue({ ...settings.value, [KEY]: allowed.length > 0 ? allowed : undefined })
}
