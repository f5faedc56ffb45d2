import { AGENT_PROVIDERS, getProvider, LISTED_AGENT_IDS, type AgentProviderId } from '#shared/agent-catalog/index.ts'

import { getIconMarkup, getIconUrl } from '../../core/images/index.ts'

interface Logo {
  /** SVG text, which is drawn in the text colour in the dark theme, or an address for an `img` element. */
  logo: string
  isSvg: boolean
  invertInDark: boolean
}

export interface AgentConfig extends Logo {
  /** A short name that fits into a tab. */
  name: string
  /** The accessible name of the logo. */
  alt: string
}

function logoOf({ icon, invertInDark = false }: { icon: string; invertInDark?: boolean }): Logo {
  const isSvg = icon.endsWith('.svg')
  return { logo: (isSvg ? getIconMarkup(icon) : getIconUrl(icon)) ?? '', isSvg, invertInDark }
}

/** The name and logo of each agent, by its id, in the order in which agents are listed. */
export const agentConfig = Object.fromEntries(
  LISTED_AGENT_IDS.map(id => {
    const agent = getProvider(id)!
    return [id, { name: agent.shortName ?? agent.name, alt: agent.alt, ...logoOf(agent) }]
  }),
) as Record<AgentProviderId, AgentConfig>

/** The same with full names, for places with enough room. */
export const agentMeta = Object.fromEntries(
  AGENT_PROVIDERS.map(agent => [agent.id, { ...agentConfig[agent.id], name: agent.name }]),
) as Record<AgentProviderId, AgentConfig>
