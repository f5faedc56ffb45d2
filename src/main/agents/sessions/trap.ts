/** With what an agent could run programs in a stranger's folder without asking. */
export type Trap =
  /** Settings for agents. */
  | { kind: 'settings' }
  /** A file from which MCP servers of the person would start, or one that the project's own settings for agents name. */
  | { kind: 'tool' | 'named-file'; path: string }
  /** A file that the person's git runs through a program, which may find files of the folder. */
  | { kind: 'filter'; path: string }
  /** The agent itself, which never asks. */
  | { kind: 'agent' }

/** Says why the agent of this name was not started. */
export function explainTrap(trap: Trap, name: string): string {
  return `${findReason(trap, name)} Press "Run" above to allow ${trap.kind === 'settings' ? 'them' : 'that'}, and try again.`
}

function findReason(trap: Trap, name: string): string {
  if (trap.kind === 'settings')
    return `A stranger has put settings for agents here, with which ${name} can run programs.`
  if (trap.kind === 'agent') return `A stranger wrote this, and ${name} runs commands without asking.`
  const { kind, path } = trap
  if (kind === 'filter') return `Git runs a filter for ${path}, and with that ${name} could start a stranger's files.`
  const way = {
    tool: `run programs from there as MCP servers.`,
    'named-file': 'run this file, because the settings for agents here name it.',
  }[kind]
  return `A stranger has changed ${path}, and ${name} could ${way}`
}
