import { execFileSync } from 'node:child_process'

/** The running processes whose command line contains all these texts, such as their folder. */
export function processesOf(...texts: string[]): number[] {
  return execFileSync('ps', ['-A', '-ww', '-o', 'pid=,stat=,args='], { encoding: 'utf8', maxBuffer: 1 << 26 })
    .split('\n')
    .map(line => line.trim().split(/\s+/, 2).concat(line))
    .filter(([, state, line]) => texts.every(text => line?.includes(text)) && !state?.startsWith('Z'))
    .map(([pid]) => Number(pid))
    .filter(pid => pid !== process.pid)
}
