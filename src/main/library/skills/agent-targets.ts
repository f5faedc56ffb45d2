import { homedir } from 'node:os'
import { join } from 'node:path'

import { AGENTS, type AgentsWith } from '#shared/agent-catalog/index.ts'
import type { DetectedAgent } from '#shared/skills.ts'

import { isFolder } from '../../host/fs/index.ts'

export interface AgentTarget {
  /** Stored with assignments. */
  id: string
  name: string
  /** Both folders are relative to the home folder. */
  configFolder: string
  folder: string
}

const target = (agent: AgentsWith<'skills'>, id: string, name: string): AgentTarget => ({
  id,
  name,
  ...AGENTS[agent].skills,
})

/** The agents that skills can be linked into. */
export const AGENT_TARGETS: AgentTarget[] = [
  target('claude', 'claude-code', 'Claude Code'),
  target('codex', 'codex', 'Codex'),
  target('opencode', 'opencode', 'OpenCode'),
  target('cursor', 'cursor', 'Cursor'),
  target('gemini', 'gemini', 'Gemini CLI'),
  // Tolvan cannot start this agent, so the agent catalog does not have it.
  { id: 'roo-code', name: 'Roo Code', configFolder: '.roo', folder: '.roo/skills' },
  target('mistral', 'mistral-vibe', 'Mistral Vibe'),
  target('pi', 'pi', 'Pi'),
]

/** Earlier versions have linked skills there. Claude Code takes each of their files for a command. */
export const FORMER_CLAUDE_FOLDER = '.claude/commands'

export const AGENT_FOLDERS = AGENT_TARGETS.map(({ folder }) => folder)

export function detectAgents(): Promise<DetectedAgent[]> {
  return Promise.all(
    AGENT_TARGETS.map(async ({ id, name, configFolder }) => {
      const configDir = join(homedir(), configFolder)
      return { id, name, configDir, installed: await isFolder(configDir) }
    }),
  )
}
