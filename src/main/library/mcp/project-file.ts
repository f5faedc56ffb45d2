import { lstat, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'

import { parse } from 'jsonc-parser'

import {
  excludeFromGit,
  findIgnored,
  gitPath,
  inTurn,
  isIgnoredByOthers,
  isJsonObject,
  isTracked,
  readText,
  replaceFile,
} from '../../agents/config-files/index.ts'
import type { ProjectFolder } from '../../agents/sessions/index.ts'
import { log } from '../../core/log/index.ts'
import type { IExecutionContext } from '../../host/exec/index.ts'
import { makeFolders, orMissing } from '../../host/fs/index.ts'
import { allowForClaude } from './claude-approvals.ts'
import { toCommonEntry } from './entries.ts'
import { listProjectServers } from './project-servers.ts'
import { changeServersFile, readServersFile } from './servers-file.ts'

const FILE_NAME = '.mcp.json'

/**
 * Lists the project's servers in the file of its folder that agents read. What others have put there stays. If the file
 * must not be changed, the servers are in a file of Tolvan's own folder, whose path is returned. Throws if the folder's
 * file cannot be read.
 */
export function writeProjectMcp(folder: ProjectFolder, ownFolder?: string): Promise<string | undefined> {
  // Another agent of the task may start at the same time.
  return inTurn(folder.taskPath, async () => {
    let names: string[] = []
    let isBarred = false
    try {
      ;({ names, isBarred } = await updateFile(folder))
    } finally {
      // Also after a failure, since a branch may bring its own server of a name that was allowed before.
      await allowForClaude(folder, names)
    }
    return ownFolder && keepOwnFile(ownFolder, folder.projectId, isBarred)
  })
}

/**
 * Writes the project's servers into a file that only the person may read, since they can contain keys. The file is
 * created only when it is needed, and later forgets servers that were removed. Returns its path if it is needed.
 */
async function keepOwnFile(ownFolder: string, projectId: string, isNeeded: boolean): Promise<string | undefined> {
  const path = join(ownFolder, 'mcp-servers', `${projectId}.json`)
  const before = await readText(path)
  if (!isNeeded && before === undefined) return undefined
  const text = JSON.stringify({ mcpServers: Object.fromEntries(serversOf(projectId)) })
  if (text !== before) {
    await makeFolders(dirname(path))
    // If another task is faster, it writes the same.
    await replaceFile(path, text, async () => true)
  }
  return isNeeded ? path : undefined
}

/** The project's servers by name, as agents read them. */
const serversOf = (projectId: string) =>
  listProjectServers()
    .filter(({ projectIds }) => projectIds.includes(projectId))
    .map(server => [server.name, toCommonEntry(server)] as const)

interface Outcome {
  /** The names of the project's servers that are in the file now. */
  names: string[]
  /** Whether the project has servers that must not be written there. */
  isBarred: boolean
}

async function updateFile(folder: ProjectFolder): Promise<Outcome> {
  const { taskPath, projectId, ctx, isHeldBack, writeOwnFiles = (_, write) => write() } = folder
  // They may contain keys, which are not for a stranger's folder.
  const servers = isHeldBack?.() ? [] : serversOf(projectId)
  const file = { path: join(taskPath, FILE_NAME), key: 'mcpServers', isToml: false }
  const present = await orMissing(lstat(file.path))
  const nothing = { names: [], isBarred: false }
  if (!present && servers.length === 0) return nothing

  const { list, written } = await readWritten(ctx, taskPath)
  if (written.length === 0 && servers.length === 0) return nothing
  if (await isTracked(ctx, taskPath, FILE_NAME)) {
    if (servers.length === 0) return nothing
    log.warn(`The project's MCP servers are not written into ${file.path}, because git tracks that file`)
    return { names: [], isBarred: true }
  }
  if (present && !present.isFile()) throw new Error(`${file.path} is not a file of this folder`)

  const isOurs = !(await isOthers(file.path, written))
  // Before anything is written, as agents commit every file that they see. This hides the file in all worktrees, but a
  // new one of the person's must stay visible.
  if (isOurs && !(await hasNewList(ctx, await findMainFolder(ctx, taskPath)))) {
    await excludeFromGit(ctx, taskPath, [FILE_NAME])
  }
  const isHidden = isOurs
    ? (await findIgnored(ctx, taskPath, [FILE_NAME])).length > 0
    : await isIgnoredByOthers(ctx, taskPath, FILE_NAME)
  const found = await readServersFile(file)
  const isBarred = !isHidden && servers.length > 0
  if (isBarred) {
    log.warn(`The project's MCP servers are not written into ${file.path}, because the next commit could contain it`)
  }
  const ours = isHidden ? servers.filter(([name]) => written.includes(name) || !found.has(name)) : []
  const names = ours.map(([name]) => name)
  if (names.length === 0 && written.length === 0) return { names, isBarred }

  // What is being removed stays on the list until it is gone.
  await writeFile(list, [...new Set([...written, ...names])].join('\n'))
  await writeOwnFiles([FILE_NAME], async () => {
    await changeServersFile(file, () => new Map([...written.map(name => [name, undefined] as const), ...ours]))
    if (names.length === 0 && (await listsOnly(file.path, []))) await rm(file.path, { force: true })
  })
  await writeFile(list, names.join('\n'))
  return { names, isBarred }
}

/** Returns the names of the servers that Tolvan has put into a folder's file, and the list that contains them. */
async function readWritten(ctx: IExecutionContext, folder: string): Promise<{ list: string; written: string[] }> {
  // Git deletes this list together with the worktree.
  const list = await gitPath(ctx, folder, 'tolvan-mcp-servers')
  return { list, written: ((await readText(list)) ?? '').split('\n').filter(Boolean) }
}

/** The folder of the repository itself, from which the others were added as worktrees. */
async function findMainFolder(ctx: IExecutionContext, folder: string): Promise<string> {
  const { stdout } = await ctx.exec('git', ['-C', folder, 'worktree', 'list', '--porcelain'])
  return /^worktree (.*)$/m.exec(stdout)?.[1] ?? folder
}

/** Whether somebody else has added such a file to the folder and has not committed it. */
async function hasNewList(ctx: IExecutionContext, folder: string): Promise<boolean> {
  const path = join(folder, FILE_NAME)
  if (!(await orMissing(lstat(path))) || (await isTracked(ctx, folder, FILE_NAME))) return false
  return isOthers(path, (await readWritten(ctx, folder)).written)
}

/** Whether there is a file that does not only contain what Tolvan has written. */
async function isOthers(path: string, written: string[]): Promise<boolean> {
  if (!(await orMissing(lstat(path)))) return false
  return written.length === 0 || !(await listsOnly(path, written))
}

/** Whether the file contains nothing but servers with these names. */
async function listsOnly(path: string, names: string[]): Promise<boolean> {
  const { mcpServers: servers, ...others } = parse((await readText(path)) ?? '') ?? {}
  if (!isJsonObject(servers) || Object.keys(others).length > 0) return false
  return Object.keys(servers).every(name => names.includes(name))
}
