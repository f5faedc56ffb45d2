import { execFileSync } from 'node:child_process'

/**
 * The running processes whose command line contains all these texts, such as their folder. A process that starts a
 * program first makes a copy of itself, which has its command line until the program begins. Such copies are left out.
 */
export function processesOf(...texts: string[]): number[] {
  const columns = 'pid=,ppid=,stat=,args='
  const running = execFileSync('ps', ['-A', '-ww', '-o', columns], { encoding: 'utf8', maxBuffer: 1 << 26 })
    .split('\n')
    .flatMap(line => {
      const [, pid, parent, state, command = ''] = /^ *(\d+) +(\d+) +(\S+) (.*)/.exec(line) ?? []
      return state && !state.startsWith('Z') ? { pid: Number(pid), parent: Number(parent), command } : []
    })
  const commands = new Map(running.map(({ pid, command }) => [pid, command]))
  return running
    .filter(({ parent, command }) => texts.every(text => command.includes(text)) && commands.get(parent) !== command)
    .map(({ pid }) => pid)
    .filter(pid => pid !== process.pid)
}
