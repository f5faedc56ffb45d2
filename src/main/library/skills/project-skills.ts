import { readdir, realpath, rm } from 'node:fs/promises'
import { join } from 'node:path'

import { excludeFromGit, inTurn, isTracked } from '../../agents/config-files/index.ts'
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

  for (const name of linked.filter(each => !skills.includes(each))) {
    if (!(await isTracked(ctx, taskPath, `${FOLDER}/${name}`))) await rm(join(links, name), { force: true })
  }
  if (skills.length === 0) return
  const missing = skills.filter(id => !linked.includes(id))
  const paths = missing.map(id => `${FOLDER}/${id}`)
  if (missing.length > 0) {
    await writeOwnFiles(paths, async () => {
      await makeFolders(links)
      for (const id of missing) {
        await makeSkillLink(join(links, id)).catch((error: unknown) => {
          log.warn('WorktreeSkillsWriter: failed to create skill symlink', { skillId: id, error: String(error) })
        })
      }
    })
  }
  // What people have there under the same name is not hidden from git.
  const made = (await listSkillLinks(links)).filter(name => skills.includes(name))
  await excludeFromGit(
    ctx,
    taskPath,
    made.map(id => `${FOLDER}/${id}`),
  )
}

async function listSkillLinks(folder: string): Promise<string[]> {
  const names = (await orMissing(readdir(folder))) ?? []
  const areLinks = await Promise.all(names.map(name => isSkillLink(join(folder, name))))
  return names.filter((_, index) => areLinks[index])
}
