import { readlink, realpath, rm, symlink } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'

import { log } from '../../core/log/index.ts'
import { isFolder, makeFolders, realEntry } from '../../host/fs/index.ts'
import { AGENT_TARGETS } from './agent-targets.ts'
import { folderOf, skillsFolder } from './skill-folders.ts'

/** Whether the path is a link to an installed skill. People have links of their own beside them. */
export async function isSkillLink(path: string): Promise<boolean> {
  try {
    const target = resolve(await realpath(dirname(path)), await readlink(path))
    return dirname(await realEntry(target)) === (await realpath(skillsFolder()))
  } catch {
    return false
  }
}

/** Makes a link to the skill of the same name. Throws if something stands there already. */
export async function makeSkillLink(path: string): Promise<void> {
  // Only the type "junction" needs no special rights on Windows. Other systems ignore it.
  await symlink(folderOf(basename(path)), path, 'junction')
}

/** Makes exactly these agents see the skill. A link that cannot be made is logged, and does not stop the others. */
export async function linkIntoAgents(skillId: string, agentIds: string[]): Promise<void> {
  for (const { id, name, configFolder, folder } of AGENT_TARGETS) {
    const path = join(homedir(), folder, skillId)
    try {
      if (await isSkillLink(path)) await rm(path, { force: true })
      if (!agentIds.includes(id) || !(await isFolder(join(homedir(), configFolder)))) continue
      await makeFolders(dirname(path))
      await makeSkillLink(path)
    } catch (error) {
      log.warn(`Failed to sync skill "${skillId}" to ${name}:`, error)
    }
  }
}
