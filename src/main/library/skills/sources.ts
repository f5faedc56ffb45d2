import { z } from 'zod'

import type { SkillSource } from '#shared/skills.ts'

import { StoredValue } from '../stored-values/index.ts'
import { gitHubPage, listSubfolders, NotFoundError, readRepositoryText, type RepositoryFolder } from './github-files.ts'
import { isSkillId, SKILL_FILE } from './skill-folders.ts'

const DEFAULT_SOURCES: SkillSource[] = [
  {
    id: 'openai',
    displayName: 'OpenAI',
    owner: 'openai',
    repo: 'skills',
    basePath: 'skills/.curated',
    brandColor: '#10a37f',
    isDefault: true,
  },
  {
    id: 'anthropic',
    displayName: 'Anthropic',
    owner: 'anthropics',
    repo: 'skills',
    basePath: 'skills',
    brandColor: '#d4a574',
    isDefault: true,
  },
]

export const sourceSchema = z.object({
  id: z.string(),
  displayName: z.string(),
  owner: z.string(),
  repo: z.string(),
  basePath: z.string(),
  brandColor: z.string(),
  isDefault: z.boolean(),
})

/** The repositories that the person has added. */
const stored = new StoredValue<unknown[]>('skill_sources', Array.isArray, () => [])

export function listSources(): SkillSource[] {
  // Skips invalid ones, so that they do not hide the others.
  return [...DEFAULT_SOURCES, ...stored.get().flatMap(source => sourceSchema.safeParse(source).data ?? [])]
}

/** Adds the repository on GitHub to which the address leads, also if it names a page in it. */
export async function addSource(url: string): Promise<SkillSource> {
  const { host } = new URL(gitHubPage())
  const [owner = '', name = ''] = url.slice(url.indexOf(`${host}/`) + host.length + 1).split(/[/\s?#]/, 2)
  if (!url.includes(`${host}/`) || !owner || !name) {
    throw new Error(`Invalid URL. Use the format: ${gitHubPage()}/owner/repo`)
  }
  const repo = name.replace(/\.git$/, '')
  const id = `${owner}-${repo}`.toLowerCase().replaceAll(/[^a-z0-9-]/g, '-')
  const assertNew = () => {
    if (listSources().some(source => source.id === id)) throw new Error(`Repository "${repo}" is already in the list`)
  }
  assertNew()
  const basePath = await findSkills(owner, repo)
  const source = {
    id,
    displayName: titleOf(repo, /[-_]/),
    owner,
    repo,
    basePath,
    brandColor: '#6366f1',
    isDefault: false,
  }
  stored.change(others => {
    // It may have been added meanwhile.
    assertNew()
    return [...others, source]
  })
  return source
}

/** Its skills stay in the catalog until that is refreshed. */
export function removeSource(id: string): void {
  if (DEFAULT_SOURCES.some(source => source.id === id)) throw new Error('Default sources cannot be removed')
  stored.change(sources => sources.filter(source => sourceSchema.safeParse(source).data?.id !== id))
}

export function titleOf(name: string, separator: string | RegExp = '-'): string {
  return name
    .split(separator)
    .map(word => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ')
}

/** Enough to tell a folder of skills from others. */
const TRIED_FOLDERS = 5

async function findSkills(owner: string, repo: string): Promise<string> {
  for (const path of ['skills', 'src/skills', '']) {
    const folders = await orNothing(listSubfolders({ owner, repo, path }))
    if (!folders && path === '') {
      throw new Error(`GitHub shows no repository ${owner}/${repo}. It may be private, or the address is mistyped.`)
    }
    const visible = (folders ?? []).map(({ name }) => name).filter(isSkillId)
    for (const name of visible.slice(0, TRIED_FOLDERS)) {
      const folder: RepositoryFolder = { owner, repo, path: path ? `${path}/${name}` : name }
      if ((await orNothing(readRepositoryText(folder, SKILL_FILE))) !== undefined) return path
    }
  }
  throw new Error(`No skills found in ${owner}/${repo}`)
}

/** Returns undefined only for what does not exist. Without a network, nobody can say that there are no skills. */
async function orNothing<T>(looking: Promise<T>): Promise<T | undefined> {
  try {
    return await looking
  } catch (error) {
    if (error instanceof NotFoundError) return undefined
    throw error
  }
}
