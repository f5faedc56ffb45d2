/** Where the ids of agents that can have skills differ from those in the agent catalog. */
const AGENT_IDS: Record<string, string> = { 'claude-code': 'claude', 'mistral-vibe': 'mistral' }

export const toAgentId = (targetId: string) => AGENT_IDS[targetId] ?? targetId
