import { readdir, realpath, rm } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'

import { AGENTS } from '#shared/agent-catalog/index.ts'

import { excludeFromGit, findIgnored, inTurn, isTracked } from '../../agents/config-files/index.ts'
import type { ProjectFolder } from '../../agents/sessions/index.ts'
import { log } from '../../core/log/index.ts'
import { isPathInsideRoot, makeFolders, orMissing, realTarget } from '../../host/fs/index.ts'
import { FORMER_CLAUDE_FOLDER } from './agent-targets.ts'
import { listProjectSkills } from './assignments.ts'
import { listSkillLinks, makeSkillLink } from './skill-links.ts'

const { folder: FOLDER } = AGENTS.claude.skills

/** Links the project's skills into its folder, and removes the links of those that it no longer has. */
export function writeProjectSkills(folder: ProjectFolder): Promise<void> {
  // Another agent of the task may start at the same time.
  return inTurn(folder.taskPath, () => updateLinks(folder))
}

async function updateLinks(folder: ProjectFolder): Promise<void> {
  const { taskPath, projectId, ctx, writeOwnFiles = (_, write) => write() } = folder
  await removeFormerLinks(folder)
  const skills = await listProjectSkills(projectId)
  const linked = await listSkillLinks(join(taskPath, FOLDER))
  if (skills.length === 0 && linked.length === 0) return
  const place = await findPlace(taskPath, FOLDER)
  if (place === undefined) throw new Error(`${join(taskPath, FOLDER)} is a link to another folder`)

  const links = join(taskPath, place)
  const pathOf = (name: string) => `${place}/${name}`
  // What people have there under the same name stays as it is, and visible to git.
  const taken = (await orMissing(readdir(links))) ?? []
  const possible = skills.filter(id => linked.includes(id) || !taken.includes(id))
  // Before any link is made, as agents commit every file that they see.
  await excludeFromGit(ctx, taskPath, possible.map(pathOf))
  const ignored = await findIgnored(ctx, taskPath, possible.map(pathOf))
  const hidden = possible.filter(id => ignored.includes(pathOf(id)))

  for (const name of linked.filter(each => !hidden.includes(each))) {
    if (!(await isTracked(ctx, taskPath, pathOf(name)))) await rm(join(links, name), { force: true })
  }
  for (const id of skills.filter(each => !hidden.includes(each) && !linked.includes(each))) {
    const reason = taken.includes(id) ? 'something else has its name' : 'the next commit could contain the link'
    log.warn(`The skill "${id}" is not linked into ${links}, because ${reason}`)
  }
  const missing = hidden.filter(id => !linked.includes(id))
  if (missing.length === 0) return
  await writeOwnFiles(missing.map(pathOf), async () => {
    await makeFolders(links)
    for (const id of missing) {
      await makeSkillLink(join(links, id)).catch((error: unknown) => {
        log.warn('WorktreeSkillsWriter: failed to create skill symlink', { skillId: id, error: String(error) })
      })
    }
  })
}

/**
 * Where a folder really is, relative to the working copy. Several agents can share one by a link. Returns undefined if
 * it leads elsewhere or to git's own files, since the branch may be a stranger's.
 */
async function findPlace(taskPath: string, folder: string): Promise<string | undefined> {
  const root = await realpath(taskPath)
  const place = await realTarget(join(taskPath, folder))
  const names = relative(root, place).split(sep)
  return place !== root && isPathInsideRoot(place, root) && !names.includes('.git') ? names.join('/') : undefined
}

/** Earlier versions have linked skills where Claude Code takes each of their files for a command. */
async function removeFormerLinks({ taskPath, ctx }: ProjectFolder): Promise<void> {
  const names = await listSkillLinks(join(taskPath, FORMER_CLAUDE_FOLDER))
  if (names.length === 0) return
  const place = await findPlace(taskPath, FORMER_CLAUDE_FOLDER)
  if (place === undefined || place === (await findPlace(taskPath, FOLDER))) return
  for (const name of names) {
    if (!(await isTracked(ctx, taskPath, `${place}/${name}`))) await rm(join(taskPath, place, name), { force: true })
  }
}
