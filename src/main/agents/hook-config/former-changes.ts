import { existsSync } from 'node:fs'
import { rmdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

import { AGENTS } from '#shared/agent-catalog/index.ts'

import type { IFileSystem } from '../../host/fs/index.ts'
import {
  changeFolderFile,
  type ConfigFolder,
  ConfigText,
  excludeFromGit,
  gitPath,
  inTurn,
} from '../config-files/index.ts'

const GITIGNORE = '.gitignore'
const CODEX_CONFIG = '.codex/config.toml'
const OPENCODE_PLUGINS = '.opencode/plugins'
const OPENCODE_PLUGIN = `${OPENCODE_PLUGINS}/tolvan-notifications.js`

/** The files that earlier versions have hidden by `.gitignore`. */
const HOOK_FILES = [
  ...Object.values(AGENTS).flatMap(agent => ('hookFile' in agent ? agent.hookFile : [])),
  OPENCODE_PLUGIN,
]

const OUR_HOOKS = /TOLVAN_HOOK_PORT|tolvan-codex-notify/

/**
 * Takes back what earlier versions have changed in files of the repository. Git refuses to rebase as long as such a
 * change is there.
 */
export async function undoFormerChanges(folder: ConfigFolder): Promise<void> {
  await restoreOnce(folder)
  await removeOpenCodePlugin(folder)
}

/** Later, such lines in a `.gitignore` are the person's own, and hooks beside them are those of this version. */
async function restoreOnce(folder: ConfigFolder): Promise<void> {
  const { files, ctx } = folder
  // Git deletes this mark together with the worktree.
  const mark = await gitPath(ctx, await files.realPath(''), 'tolvan-former-changes')
  // Another agent of the task may start at the same time.
  await inTurn(mark, async () => {
    if (existsSync(mark)) return
    const hooked = await findHooked(files)
    // First, since it is no longer hidden afterwards.
    await changeFolderFile(folder, CODEX_CONFIG, withoutNotify, { keepTracked: true })
    await changeFolderFile(folder, GITIGNORE, text => restoreGitIgnore(folder, text, hooked))
    await writeFile(mark, '')
  })
}

/** Returns the files in which there are hooks of Tolvan. */
async function findHooked(files: IFileSystem): Promise<string[]> {
  const paths = [CODEX_CONFIG, ...HOOK_FILES]
  const texts = await Promise.all(paths.map(async path => ((await files.exists(path)) ? files.read(path) : undefined)))
  return paths.filter((_, index) => OUR_HOOKS.test(texts[index]?.content ?? ''))
}

/** OpenCode installs a large package into each folder that has plugins, and starts only after that. */
async function removeOpenCodePlugin(folder: ConfigFolder): Promise<void> {
  const { files } = folder
  if (!(await files.exists(OPENCODE_PLUGIN))) return
  const withoutOurs = (text: string) => (text.includes('TOLVAN_HOOK_PORT') ? undefined : text)
  await changeFolderFile(folder, OPENCODE_PLUGIN, withoutOurs, { keepTracked: true })
  const root = await files.realPath('')
  for (const path of [OPENCODE_PLUGINS, '.opencode']) {
    // Fails if something else is there.
    if ((await files.realPath(path)) === join(root, path)) await rmdir(join(root, path)).catch(() => {})
  }
}

/** Returns undefined if nothing is left. */
function withoutNotify(text: string): string | undefined {
  if (!OUR_HOOKS.test(text)) return text
  const config = new ConfigText(text, 'toml')
  const rest = config.withValue({ ...config.value, notify: undefined })
  return rest.trim() === '' ? undefined : rest
}

/** Returns the committed text, or undefined if there is none, unless the person has changed the file too. */
async function restoreGitIgnore(
  { files, ctx }: ConfigFolder,
  text: string,
  hooked: string[],
): Promise<string | undefined> {
  const lines = new Set(text.split(/\r?\n/))
  const added = [...lines].filter(line => line === CODEX_CONFIG || HOOK_FILES.includes(line))
  // Earlier versions have left both the lines and the hooks. Without hooks, the lines are the person's own.
  if (!added.some(line => hooked.includes(line))) return text

  const root = await files.realPath('')
  const git = (...args: string[]) => ctx.exec('git', ['-C', root, ...args])
  const isStaged = await git('diff', '--cached', '--quiet', '--', GITIGNORE).then(
    () => false,
    () => true,
  )
  if (isStaged) return text
  // With the line breaks that git gives to the file here.
  const committed = await git('cat-file', '--filters', `HEAD:./${GITIGNORE}`).then(
    ({ stdout }) => stdout,
    () => undefined,
  )
  if (text === committed || text !== withEntries(committed ?? '', added)) return text
  // What was hidden stays hidden, or it would count as somebody's work.
  const hidden = added.filter(file => file !== CODEX_CONFIG)
  if (hidden.length > 0) await excludeFromGit(ctx, root, hidden)
  return committed
}

/** What earlier versions made of a `.gitignore`. */
function withEntries(text: string, files: string[]): string {
  const known = text.split('\n').map(line => line.trim().replace(/^\/+/, ''))
  const lineBreak = text.includes('\r\n') ? '\r\n' : '\n'
  const kept = text.trim() ? [withoutEmptyLastLines(text)] : []
  return [...kept, ...files.filter(file => !known.includes(file)), ''].join(lineBreak)
}

/** The file may be a stranger's, and a pattern such as `\n\s*$` takes minutes for one with very many empty lines. */
function withoutEmptyLastLines(text: string): string {
  const end = text.trimEnd().length
  const lineEnd = text.slice(end).search(/[\r\n]/)
  return lineEnd === -1 ? text : text.slice(0, end + lineEnd)
}
