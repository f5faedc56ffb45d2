/*
 * Puts together the list of skills that the person sees. What is offered comes from a stored file
 * or, if that cannot be read, from the bundled list; what is installed is added anew on each call
 * and never written to the file. A refresh asks the sources, merges their answers with what was
 * stored before, saves the result and then takes the same path through withInstalled.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'

import { z } from 'zod'

import { errorMessage } from '#shared/error-message.ts'
import type { CatalogIndex, SkillAssignment, SkillRecord } from '#shared/skills.ts'

import { replaceFile } from '../../agents/config-files/index.ts'
import { log } from '../../core/log/index.ts'
import { makeFolders } from '../../host/fs/index.ts'
import { listAssignments } from './assignments.ts'
import { bundledCatalog } from './bundled-catalog.ts'
import { fetchOfferedSkills } from './offered-skills.ts'
import { skillOrigins } from './origins.ts'
import { listInstalledSkills, metaFolder } from './skill-folders.ts'
import { withoutUnlinked } from './skill-links.ts'
import { listSources, sourceSchema } from './sources.ts'

/** Increase it when older files can no longer be read. */
const CATALOG_VERSION = 2

/** What is installed is not stored, but looked up each time. */
const offeredSkillSchema = z.object({
  id: z.string(),
  displayName: z.string(),
  description: z.string(),
  source: z.string(),
  sourceUrl: z.string().optional(),
  iconUrl: z.string().optional(),
  brandColor: z.string().optional(),
  defaultPrompt: z.string().optional(),
  frontmatter: z.object({ name: z.string(), description: z.string() }),
  installed: z.literal(false),
})

/**
 * A file with a lower version fails here, and readOffered then falls back on the bundled list.
 * Higher versions pass.
 */
const catalogSchema = z.object({
  version: z.number().min(CATALOG_VERSION),
  lastUpdated: z.string(),
  skills: offeredSkillSchema.array(),
  sources: sourceSchema.array().optional(),
})

const catalogPath = () => join(metaFolder(), 'catalog-index.json')

/** All skills that are offered or installed. Asks nobody but this machine. */
export async function getCatalog(): Promise<CatalogIndex> {
  return withInstalled(await readOffered())
}

/** Asks all repositories what they offer. Those that do not answer keep what they offered before. */
export async function refreshCatalog(): Promise<CatalogIndex> {
  const asked = listSources()
  // With allSettled one failing repository does not discard the answers of the others. The results
  // keep the order of the sources, which the next line relies on.
  const results = await Promise.allSettled(asked.map(fetchOfferedSkills))
  const answers = new Map(asked.map(({ id }, index) => [id, results[index]]))
  const failures: Record<string, string> = {}
  // The person may have added and removed repositories meanwhile, and another refresh may have ended.
  const before = await readOffered()
  const sources = listSources()
  const skills = sources.flatMap(({ id, displayName }) => {
    const answer = answers.get(id)
    if (answer?.status === 'fulfilled') return answer.value
    if (answer) {
      log.warn(`Failed to fetch the skills of ${displayName}:`, answer.reason)
      failures[id] = errorMessage(answer.reason)
    }
    // Reached after a failure, and also for a source that was added during the requests and so has
    // no answer. Only the first case is reported in failures.
    return before.skills.filter(skill => skill.source === id)
  })
  // Nothing is written in this case, so a stored catalog survives a time without a network. With
  // no sources at all, every is true for the empty list and this branch is taken too.
  if (results.every(({ status }) => status === 'rejected') || skills.length === 0) {
    log.warn('Failed to fetch any remote catalogs, using bundled')
    return { ...(await withInstalled(before)), failures }
  }
  const lastUpdated = new Date().toISOString()
  const catalog = { version: CATALOG_VERSION, lastUpdated, skills: firstOfEachId(skills), sources }
  try {
    await makeFolders(metaFolder())
    await replaceFile(catalogPath(), JSON.stringify(catalog, null, 2), async () => true)
  } catch (error) {
    // The new list is still returned. If it was not saved, the next getCatalog shows the earlier
    // one.
    log.error('Failed to refresh catalog:', error)
  }
  return { ...(await withInstalled(catalog)), failures }
}

async function readOffered(): Promise<CatalogIndex> {
  try {
    return catalogSchema.parse(JSON.parse(await readFile(catalogPath(), 'utf8')))
  } catch {
    // Covers a missing file, broken JSON and data that do not fit the schema.
    return bundledCatalog()
  }
}

async function withInstalled(catalog: CatalogIndex): Promise<CatalogIndex> {
  const assignments = await readAssignments()
  const origins = skillOrigins.get()
  const installed = new Map((await listInstalledSkills()).map(skill => [skill.id, skill]))
  const offered = firstOfEachId(catalog.skills).flatMap(skill => {
    const own = installed.get(skill.id)
    if (!own) return skill
    // One of the person's own has this name. Installing the offered one would replace it.
    if (own.isForeign || origins[skill.id] !== skill.source) return []
    // What is left in the map afterwards are the skills that no offered record stands for; they
    // are appended below. A skill of the person's own stays in it, because the line above returns
    // first.
    installed.delete(skill.id)
    const { localPath, skillMdContent } = own
    return { ...skill, installed: true, localPath, skillMdContent, ...assignments.get(skill.id) }
  })
  const others = [...installed.values()].map(skill => ({ ...skill, ...assignments.get(skill.id) }))
  return { ...catalog, skills: [...offered, ...others] }
}

async function readAssignments(): Promise<Map<string, SkillAssignment>> {
  const entries = [...listAssignments()].map(async ([id, { agentIds, projectIds }]) => {
    const users = projectIds.length > 0 ? agentIds : await withoutUnlinked(id, agentIds)
    return [id, { agentIds: users, projectIds }] as const
  })
  return new Map(await Promise.all(entries))
}

function firstOfEachId(skills: SkillRecord[]): SkillRecord[] {
  const first = new Map<string, SkillRecord>()
  // A Map keeps the order of insertion, so the order of the sources decides between equal ids.
  for (const skill of skills) if (!first.has(skill.id)) first.set(skill.id, skill)
  return [...first.values()]
}
