import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, onTestFinished, test } from 'vitest'

import { hasBusyBox, makeSmallSystem } from '../../../../tests/support/small-system.ts'
import { endProgramsNamed, nameForHost } from './lost-programs.ts'

test.skipIf(!hasBusyBox)(
  'a small system ends what a lost connection has left there, also if it ignores that',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'tolvan-lost-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    const PATH = makeSmallSystem(folder)
    const sh = join(PATH, 'sh')
    const start = async (session: string, script: string) => {
      const name = nameForHost(`${session}:${folder}`)
      const program = spawn(sh, ['-c', `${script}; echo; while :; do sleep 1; done`, name], {
        env: { PATH },
        stdio: ['ignore', 'pipe', 'ignore'],
        detached: true,
      })
      await once(program.stdout, 'data')
      return { name, program, ended: once(program, 'exit') }
    }
    const [usual, stubborn, other] = await Promise.all([
      start('usual', ':'),
      start('stubborn', 'trap "" HUP'),
      start('other', ':'),
    ])
    for (const { name } of [usual, stubborn]) {
      execFileSync(sh, ['-c', endProgramsNamed(name).replace('/bin/sh', sh)], { env: { PATH } })
    }
    expect([await usual.ended, await stubborn.ended]).toEqual([
      [null, 'SIGHUP'],
      [null, 'SIGKILL'],
    ])
    expect(other.program.exitCode ?? other.program.signalCode).toBeNull()
    process.kill(-other.program.pid!, 'SIGKILL')
  },
)
