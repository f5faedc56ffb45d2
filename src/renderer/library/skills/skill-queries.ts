import { queryOptions } from '@tanstack/react-query'

import { withoutExcessMarks } from '#shared/excess-marks.ts'
import type { CatalogIndex, SkillRecord } from '#shared/skills.ts'

import { dataOf, rpc } from '../../core/rpc/index.ts'
import { withVisibleMarks } from '../../core/ui/index.ts'

/** Makes a stranger's texts safe to draw. */
function toReadable(skill: SkillRecord): SkillRecord {
  const { displayName, description, defaultPrompt } = skill
  return {
    ...skill,
    displayName: withVisibleMarks(withoutExcessMarks(displayName)),
    description: withoutExcessMarks(description),
    defaultPrompt: defaultPrompt && withoutExcessMarks(defaultPrompt),
  }
}

const readSkills = ({ skills }: CatalogIndex) => skills.map(toReadable)

/** All skills that are installed or offered. */
export const catalogQuery = queryOptions({
  queryKey: ['skills', 'catalog'],
  queryFn: async () => dataOf(await rpc.skills.getCatalog()),
  select: readSkills,
})

export const sourcesQuery = queryOptions({
  queryKey: ['skills', 'sources'],
  queryFn: async () => dataOf(await rpc.skills.getSources()),
})

/** The agents that can have skills. */
export const agentsQuery = queryOptions({
  queryKey: ['skills', 'agents'],
  queryFn: async () => dataOf(await rpc.skills.getDetectedAgents()),
})

/** A skill with its text, which for an offered skill is read from its repository. */
export const detailQuery = (skillId: string) =>
  queryOptions({
    queryKey: ['skills', 'detail', skillId],
    queryFn: async () => dataOf(await rpc.skills.getDetail({ skillId })),
    select: skill => skill && toReadable(skill),
  })
