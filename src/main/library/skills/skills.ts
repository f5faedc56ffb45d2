import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

import { PRODUCT_NAME } from '#shared/product.ts'
import { isValidSkillName, type SkillAssignment, type SkillRecord } from '#shared/skills.ts'

import { createTurns } from '../../core/turns/index.ts'
import { removeAssignment, storeAssignment } from './assignments.ts'
import { getCatalog } from './catalog.ts'
import { downloadSkill, downloadSkillText } from './download-skill.ts'
import { skillOrigins } from './origins.ts'
import {
  describeSkill,
  exists,
  folderOf,
  installFolder,
  listInstalledSkills,
  readSkillFile,
  SKILL_FILE,
} from './skill-folders.ts'
import { findOtherHolders, linkIntoAgents } from './skill-links.ts'
import { generateSkillMd } from './skill-text.ts'

/** By the skill's folder. */
const inTurn = createTurns()

/** Returns undefined for an unknown id. The text of a skill that is not installed yet comes from its repository. */
export async function getSkillDetail(skillId: string): Promise<SkillRecord | undefined> {
  const skill = await findSkill(skillId)
  if (!skill || skill.installed) return skill
  // Without a network, the rest is still worth showing.
  const skillMdContent = await downloadSkillText(skill).catch(() => undefined)
  return { ...skill, skillMdContent }
}

export function installSkill(skillId: string): Promise<SkillRecord> {
  return inTurn(folderOf(skillId), async () => {
    const skill = await findSkill(skillId)
    if (!skill) throw new Error(`Skill "${skillId}" not found in catalog`)
    if (skill.installed) throw new Error(`Skill "${skillId}" is already installed`)
    const folder = folderOf(skillId)
    // It contains no skill, but may be the beginning of one.
    if (await exists(folder)) throw new Error(`There is already a folder ${folder}`)
    const localPath = await installFolder(skillId, into => downloadSkill(skill, into))
    skillOrigins.set(skillId, skill.source)
    return { ...skill, installed: true, localPath, skillMdContent: await readSkillFile(localPath) }
  })
}

export async function createSkill(name: string, description: string, content: string): Promise<SkillRecord> {
  if (!isValidSkillName(name)) {
    throw new Error('Invalid skill name. Use lowercase letters, numbers, and hyphens (1-64 chars).')
  }
  return inTurn(folderOf(name), async () => {
    if (await exists(folderOf(name))) throw new Error(`Skill "${name}" already exists`)
    const text = generateSkillMd(name, description, content)
    const localPath = await installFolder(name, folder => writeFile(join(folder, SKILL_FILE), text))
    skillOrigins.delete(name)
    return { ...describeSkill(name, localPath, text), description }
  })
}

export function uninstallSkill(skillId: string): Promise<void> {
  const folder = folderOf(skillId)
  return inTurn(folder, async () => {
    await findOwnSkill(skillId)
    await linkIntoAgents(skillId, [])
    removeAssignment(skillId)
    skillOrigins.delete(skillId)
    await rm(folder, { recursive: true, force: true })
  })
}

/** If the skill belongs to some projects, only their tasks get it, and no agent in general. */
export function saveAssignment(skillId: string, assignment: SkillAssignment): Promise<void> {
  return inTurn(folderOf(skillId), async () => {
    if (!(await findOwnSkill(skillId))) throw new Error(`Skill "${skillId}" is not installed`)
    const users = assignment.projectIds.length > 0 ? [] : assignment.agentIds
    const [taken] = await findOtherHolders(skillId, users)
    if (taken) throw new Error(`${taken} is not from ${PRODUCT_NAME}, so it stays, and the skill has no place there.`)
    storeAssignment(skillId, assignment)
    await linkIntoAgents(skillId, users)
  })
}

async function findSkill(skillId: string): Promise<SkillRecord | undefined> {
  return (await getCatalog()).skills.find(({ id }) => id === skillId)
}

/** Returns the installed skill, if any. Throws if it lies where nothing may be removed or linked. */
async function findOwnSkill(skillId: string): Promise<SkillRecord | undefined> {
  const skill = (await listInstalledSkills()).find(({ id }) => id === skillId)
  if (!skill?.isForeign) return skill
  throw new Error(
    `${PRODUCT_NAME} did not install "${skillId}". It is in ${skill.localPath}, where only you change it.`,
  )
}
