import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'

import { buildShellInput, buildWaitingShellLine } from '../../src/main/host/ssh/remote-shell.ts'
import { connectTestHost } from '../../src/main/host/ssh/testing.ts'
import type { BenchRow } from '../support/bench.ts'
import { startSshd } from '../support/sshd.ts'

const RUNS = 40

export const rows: BenchRow[] = [
  {
    name: "a command over an open SSH connection, against the system's ssh with a shared connection",
    limit: 0.4,
    unit: 'times',
    run: measure,
  },
]

async function measure(): Promise<number> {
  const sshd = await startSshd()
  try {
    const host = await connectTestHost(sshd)
    const profile = await host.getRemoteShellProfile()
    const line = buildWaitingShellLine(profile, 'command')
    const login = ['-p', String(sshd.port), '-i', sshd.keyFile, `${sshd.username}@${sshd.host}`]
    const shared = ['-F', 'none', '-o', `ControlPath=${join(sshd.folder, 'shared')}`]
    const trust = ['-o', `UserKnownHostsFile=${join(sshd.folder, 'known_hosts')}`]
    const ssh = async (args: string[], input = '') => {
      const program = spawn('ssh', [...shared, ...trust, ...login, ...args], { stdio: ['pipe', 'ignore', 'ignore'] })
      program.stdin.end(input)
      const [status] = await once(program, 'close')
      if (status !== 0) throw new Error(`ssh ended with ${status}`)
    }
    await ssh(['-o', 'ControlMaster=yes', '-o', 'ControlPersist=60', 'true'])

    // Run in turns, since other programs also use the machine.
    const [ours, theirs]: [number[], number[]] = [[], []]
    for (let i = 0; i < RUNS; i++) {
      ours.push(await time(() => host.exec('true')))
      theirs.push(await time(() => ssh([line], buildShellInput(profile, 'true').input)))
    }
    await ssh(['-O', 'exit'])
    return median(ours) / median(theirs)
  } finally {
    await sshd.close()
  }
}

async function time(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1] ?? Infinity
}
