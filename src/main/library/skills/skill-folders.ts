import { randomUUID } from 'node:crypto'
import { lstat, readdir, realpath, rename, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'

import { parseFrontmatter, type SkillRecord } from '#shared/skills.ts'

import { whenFree } from '../../core/busy-files/index.ts'
import { log } from '../../core/log/index.ts'
import { makeFolders, orMissing, readTextFile } from '../../host/fs/index.ts'
import { AGENT_FOLDERS, FORMER_CLAUDE_FOLDER } from './agent-targets.ts'

export const skillsFolder = () => join(homedir(), '.agentskills')
/** For Tolvan's own files. Its name begins with ".", so it never counts as a skill. */
export const metaFolder = () => join(skillsFolder(), '.tolvan')

export const SKILL_FILE = 'SKILL.md'

/** Agents look here too, but Tolvan puts nothing there. */
const OTHER_FOLDERS = [FORMER_CLAUDE_FOLDER, '.agent/skills', '.agents/skills']

/** Whether the id is the name of one visible folder. */
export function isSkillId(id: string): boolean {
  return /^[^./\\\0][^/\\\0]*$/.test(id)
}

/**
 * Where a skill is installed. Throws for ids that lead elsewhere: they come from downloaded lists too, and the folder
 * may be deleted.
 */
export function folderOf(skillId: string): string {
  if (!isSkillId(skillId)) throw new Error(`"${skillId}" cannot be the name of a skill`)
  return join(skillsFolder(), skillId)
}

/** Finds all skills on this machine. The first one of each name counts, as agents' folders contain links to ours. */
export async function listInstalledSkills(): Promise<SkillRecord[]> {
  const found = new Map<string, SkillRecord>()
  const others = [...AGENT_FOLDERS, ...OTHER_FOLDERS].map(folder => join(homedir(), folder))
  for (const folder of [skillsFolder(), ...others]) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    for (const entry of entries) {
      if (!isSkillId(entry.name) || found.has(entry.name) || !(entry.isDirectory() || entry.isSymbolicLink())) continue
      const skill = await readSkill(folder, entry.name)
      if (skill) found.set(entry.name, folder === skillsFolder() ? skill : { ...skill, isForeign: true })
    }
  }
  return [...found.values()]
}

async function readSkill(folder: string, id: string): Promise<SkillRecord | undefined> {
  let localPath: string
  try {
    localPath = await realpath(join(folder, id))
  } catch (error) {
    log.warn(`Skipping skill "${id}" in ${folder}: failed to resolve path`, error)
    return undefined
  }
  const content = await readSkillFile(localPath)
  return content === undefined ? undefined : describeSkill(id, localPath, content)
}

export function describeSkill(id: string, localPath: string, skillMdContent: string): SkillRecord {
  const { frontmatter } = parseFrontmatter(skillMdContent)
  const { name, description } = frontmatter
  const displayName = name || id
  return { id, displayName, description, source: 'local', frontmatter, installed: true, localPath, skillMdContent }
}

/** Returns undefined if the folder contains no readable skill. */
export async function readSkillFile(folder: string): Promise<string | undefined> {
  return readTextFile(join(folder, SKILL_FILE)).catch(() => undefined)
}

/**
 * Installs a skill as a whole or not at all: `fill` writes its files into an empty folder, which then takes its place.
 * Nothing may stand there.
 */
export async function installFolder(skillId: string, fill: (folder: string) => Promise<void>): Promise<string> {
  const target = folderOf(skillId)
  const filled = join(metaFolder(), randomUUID())
  await makeFolders(filled)
  try {
    await fill(filled)
    await whenFree(() => rename(filled, target))
  } finally {
    await rm(filled, { recursive: true, force: true })
  }
  return target
}

export async function exists(path: string): Promise<boolean> {
  return (await orMissing(lstat(path))) !== undefined
}
