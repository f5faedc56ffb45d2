import { AGENT_PROVIDERS, getProvider, type AgentProviderId } from '#shared/agent-catalog/index.ts'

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

/** The order in which agents are listed. */
const ORDER: readonly AgentProviderId[] = [
  'claude',
  'codex',
  'devin',
  'cursor',
  'gemini',
  'mistral',
  'qwen',
  'droid',
  'pi',
  'autohand',
  'opencode',
  'hermes',
  'auggie',
  'goose',
  'kimi',
  'kilocode',
  'letta',
  'kiro',
  'cline',
  'continue',
  'codebuff',
  'jules',
  'junie',
  'amp',
  'copilot',
  'charm',
  'rovo',
]

/** Names that differ from those in the agent catalog. */
const OWN_NAMES: Partial<Record<AgentProviderId, { name?: string; alt?: string }>> = {
  amp: { alt: 'Amp Code' },
  charm: { alt: 'Charm Crush' },
  copilot: { name: 'Copilot' },
  kiro: { name: 'Kiro' },
  opencode: { alt: 'OpenCode' },
  qwen: { alt: 'Qwen Code' },
  rovo: { alt: 'Rovo Dev' },
}

function logoOf({ icon, invertInDark = false }: { icon: string; invertInDark?: boolean }): Logo {
  const isSvg = icon.endsWith('.svg')
  return { logo: (isSvg ? getIconMarkup(icon) : getIconUrl(icon)) ?? '', isSvg, invertInDark }
}

/** The name and logo of each agent, by its id. */
export const agentConfig = Object.fromEntries(
  ORDER.map(id => {
    const agent = getProvider(id)!
    return [id, { name: agent.name, alt: agent.alt, ...OWN_NAMES[id], ...logoOf(agent) }]
  }),
) as Record<AgentProviderId, AgentConfig>

/** The same with full names, for places with enough room. */
export const agentMeta = Object.fromEntries(
  AGENT_PROVIDERS.map(agent => [agent.id, { ...agentConfig[agent.id], name: agent.name }]),
) as Record<AgentProviderId, AgentConfig>
