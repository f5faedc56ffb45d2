/*
 * Fetches a skill from its GitHub repository, either all files into a folder or only the text of
 * its main file. Both ways go through inRepository, which takes the folder and branch from the
 * skill's page address and repeats the work with a fixed commit if the branch no longer has the
 * skill.
 */
import { chmod, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'

import type { SkillRecord } from '#shared/skills.ts'

import { isPathInsideRoot, makeFolders } from '../../host/fs/index.ts'
import { bundledCommitOf } from './bundled-catalog.ts'
import {
  gitHubPage,
  inParallel,
  listFilesBelow,
  NotFoundError,
  readRepositoryFile,
  readRepositoryText,
  type RepositoryFolder,
} from './github-files.ts'
import { SKILL_FILE } from './skill-folders.ts'

/** Writes all files of a skill into a folder: its instructions can name others that lie beside them. */
export function downloadSkill(skill: SkillRecord, into: string): Promise<void> {
  return inRepository(skill, async (folder, ref) => {
    const files = await listFilesBelow(folder, ref)
    if (!files.some(({ path }) => path === SKILL_FILE)) {
      throw new NotFoundError(`${folder.owner}/${folder.repo} has no skill in the folder "${folder.path}"`)
    }
    await inParallel(files, async ({ path, isExecutable }) => {
      const target = join(into, path)
      // Checked before any folder is made for this file, because the path comes from the
      // repository.
      if (!isPathInsideRoot(target, into)) throw new Error(`The skill has a file outside of its folder: ${path}`)
      await makeFolders(dirname(target))
      await writeFile(target, await readRepositoryFile(folder, path, ref))
      if (isExecutable) await chmod(target, 0o755)
    })
  })
}

export function downloadSkillText(skill: SkillRecord): Promise<string> {
  return inRepository(skill, (folder, ref) => readRepositoryText(folder, SKILL_FILE, ref))
}

/** Repositories remove skills that older catalogs still offer. Those that come with Tolvan stay in the history. */
async function inRepository<T>(
  skill: SkillRecord,
  work: (folder: RepositoryFolder, ref: string) => Promise<T>,
): Promise<T> {
  // After the page address is cut off, openai/skills/tree/main/skills/.curated/doc gives the owner
  // openai, the repository skills, the branch main and the path skills/.curated/doc. A branch name
  // with a slash would be split wrongly.
  const [owner, repo, tree, branch, ...path] = (skill.sourceUrl ?? '').replace(`${gitHubPage()}/`, '').split('/')
  if (!owner || !repo || tree !== 'tree' || !branch) {
    throw new Error(`The skill "${skill.id}" has no address from which it can be downloaded`)
  }
  const folder = { owner, repo, path: path.map(decodeURIComponent).join('/') }
  const commit = bundledCommitOf(skill)
  return work(folder, branch).catch((error: unknown) => {
    if (commit && error instanceof NotFoundError) return work(folder, commit)
    throw error
  })
}
