/*
 * Finds out what a repository offers by listing the subfolders of its base path and describing
 * those whose names are valid skill ids. The description comes from SKILL.md, or for OpenAI first
 * from agents/openai.yaml. The result is a list of records that are not yet marked as installed.
 */
import { parseFrontmatter, type SkillRecord, type SkillSource } from '#shared/skills.ts'

import {
  fileAddress,
  inParallel,
  listSubfolders,
  NotFoundError,
  readRepositoryText,
  type RepositoryFolder,
} from './github-files.ts'
import { isSkillId, SKILL_FILE } from './skill-folders.ts'
import { titleOf } from './sources.ts'

/** Reads from GitHub which skills a repository offers. Throws if its folders cannot be listed. */
export async function fetchOfferedSkills(source: SkillSource): Promise<SkillRecord[]> {
  if (source.id !== 'openai') return fetchFolder(source, source.basePath)
  // The two folders are read at the same time. A failure in the second costs only its own skills,
  // while one in the first rejects the whole call.
  const [curated, system] = await Promise.all([
    fetchFolder(source, source.basePath, readOpenAiDetails),
    fetchFolder(source, 'skills/.system', readOpenAiDetails).catch(() => []),
  ])
  return [...curated, ...system]
}

type Details = Partial<Pick<SkillRecord, 'displayName' | 'description' | 'defaultPrompt' | 'brandColor' | 'iconUrl'>>

async function fetchFolder(
  { id: source, owner, repo, brandColor }: SkillSource,
  basePath: string,
  readDetails?: (folder: RepositoryFolder) => Promise<Details>,
): Promise<SkillRecord[]> {
  const folders = await listSubfolders({ owner, repo, path: basePath })
  const found = await inParallel(
    folders.filter(({ name }) => isSkillId(name)),
    async ({ name: id, page }) => {
      const folder = { owner, repo, path: basePath ? `${basePath}/${id}` : id }
      const details = await readDetails?.(folder).catch(() => undefined)
      // An empty description counts as none, so SKILL.md is read then too. If that file does not
      // exist, the folder is left out; if reading it failed otherwise, the text is empty and
      // gh-fix-ci is described as "gh fix ci".
      const text = details?.description || (await readDescription(folder))
      if (text === undefined) return []
      const description = text || id.replaceAll('-', ' ')
      return {
        id,
        displayName: titleOf(id),
        source,
        sourceUrl: page,
        brandColor,
        ...details,
        description,
        frontmatter: { name: id, description },
        installed: false,
      }
    },
  )
  return found.flat()
}

/** Returns undefined for a folder that is no skill. After other failures it may well be one. */
async function readDescription(folder: RepositoryFolder): Promise<string | undefined> {
  try {
    return parseFrontmatter(await readRepositoryText(folder, SKILL_FILE)).frontmatter.description
  } catch (error) {
    return error instanceof NotFoundError ? undefined : ''
  }
}

/** OpenAI describes each of its skills in a file for its own program. */
async function readOpenAiDetails(folder: RepositoryFolder): Promise<Details> {
  const values = parseSimpleYaml(await readRepositoryText(folder, 'agents/openai.yaml'))
  const icon = values.get('icon_small') || values.get('icon_large')
  const details = {
    displayName: values.get('display_name'),
    description: values.get('short_description'),
    defaultPrompt: values.get('default_prompt'),
    brandColor: values.get('brand_color'),
    iconUrl: icon && fileAddress(folder, icon.replace(/^\.\//, '')),
  }
  // Empty values must go, because fetchFolder spreads the details over its defaults and an
  // undefined displayName would replace the title made from the id.
  return Object.fromEntries(Object.entries(details).filter(([, value]) => value))
}

/** Reads the indented lines that contain one key and one text. */
function parseSimpleYaml(text: string): Map<string, string> {
  const values = new Map<string, string>()
  for (const line of text.split('\n')) {
    // Lines without indentation do not match, so the names of top-level blocks are skipped.
    const [, key, rest = ''] = /^\s+(\w+):(.*)$/.exec(line.trimEnd()) ?? []
    const value = rest.trim().replace(/^"/, '').replace(/"$/, '')
    // One quote is removed at each end, so "Word Docs" loses both. A value that still contains a
    // quote is dropped, since escapes are not decoded here.
    if (key && !value.includes('"')) values.set(key, value.trim())
  }
  return values
}
