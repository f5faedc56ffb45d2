import { readdir, realpath, rm } from 'node:fs/promises'
import { join } from 'node:path'

import { excludeFromGit, findIgnored, inTurn, isTracked } from '../../agents/config-files/index.ts'
import type { ProjectFolder } from '../../agents/sessions/index.ts'
import { log } from '../../core/log/index.ts'
import { makeFolders, orMissing, realTarget } from '../../host/fs/index.ts'
import { listProjectSkills } from './assignments.ts'
import { isSkillLink, makeSkillLink } from './skill-links.ts'

const FOLDER = '.claude/commands'

/** Links the project's skills into its folder, and removes the links of those that it no longer has. */
export function writeProjectSkills(folder: ProjectFolder): Promise<void> {
  // Another agent of the task may start at the same time.
  return inTurn(folder.taskPath, () => updateLinks(folder))
}

async function updateLinks(folder: ProjectFolder): Promise<void> {
  const { taskPath, projectId, ctx, writeOwnFiles = (_, write) => write() } = folder
  const skills = await listProjectSkills(projectId)
  const links = join(taskPath, FOLDER)
  const linked = await listSkillLinks(links)
  if (skills.length === 0 && linked.length === 0) return
  // The branch may be a stranger's.
  if ((await realTarget(links)) !== join(await realpath(taskPath), FOLDER)) {
    throw new Error(`${links} is a link to another folder`)
  }

  const pathOf = (name: string) => `${FOLDER}/${name}`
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

async function listSkillLinks(folder: string): Promise<string[]> {
  const names = (await orMissing(readdir(folder))) ?? []
  const areLinks = await Promise.all(names.map(name => isSkillLink(join(folder, name))))
  return names.filter((_, index) => areLinks[index])
}
