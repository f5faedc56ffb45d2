import { agentConfig, AgentLogo } from '../../settings/agent-catalog/index.ts'

/** The logos of the agents that have an item. Agents without a logo are left out. */
export function AgentMarks({ agentIds }: { agentIds: readonly string[] }) {
  return agentIds.map(id => {
    if (!Object.hasOwn(agentConfig, id)) return null
    const { name, ...agent } = agentConfig[id as keyof typeof agentConfig]
    return (
      <span key={id} title={name} className="flex">
        <AgentLogo {...agent} alt={name} className="size-3.5" />
      </span>
    )
  })
}
