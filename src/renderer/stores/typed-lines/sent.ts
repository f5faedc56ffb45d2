import type { Sent } from '#shared/agent-state.ts'

/** A message can begin with a path, such as "/etc/hosts is wrong". */
const COMMAND = /^\/([\w:-]*)(?=\s|$)/
/** Commands of agents that begin a new session or open another one. */
const SWITCHES = ['clear', 'new', 'resume']

/** Tells what lines that are no task are to the agent. Without any line, Enter was pressed alone. */
export function describeSent(lines: string[]): Sent {
  const commands = lines.map(line => COMMAND.exec(line)?.[1]?.toLowerCase())
  // Enter completes a command of which only the first letters were typed.
  if (commands.some(name => name && SWITCHES.some(command => command.startsWith(name)))) return 'switch'
  if (commands.every(name => name !== undefined)) return 'command'
  // Other scripts have no short answers that are known here.
  return lines.some(line => line.startsWith('/') || /[^\P{L}a-z]/iu.test(line)) ? 'text' : 'answer'
}
