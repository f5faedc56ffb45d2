/*
 * Runs real processes against one temporary home: an agent that keeps rewriting its settings, and
 * a saver that is started and killed again and again. After each kill the settings files must
 * still parse, and at the end the keys that the agent reported are compared with those in its
 * file. The printed lines are the only proof of what was written, so they have to be collected
 * completely before anything is counted.
 */
import { type ChildProcess, type ChildProcessByStdio, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable } from 'node:stream'

import { parse } from 'smol-toml'
import { expect, onTestFinished, test } from 'vitest'

import { chooseSeed, createRandom } from '../../../../tests/support/random.ts'

const SAVES = Number(process.env.SAVES ?? 20)
/**
 * Part of the test's title, so that a failed run names the seed for its delays. The timing of the
 * processes themselves still varies.
 */
const seed = chooseSeed()

/** Saves one server after the other, and prints a line after each. */
const SAVER = `
  import { writeSync } from 'node:fs'
  import { freshDatabase } from ${JSON.stringify(join(import.meta.dirname, '../../core/db/testing.ts'))}
  import { mcpService } from ${JSON.stringify(join(import.meta.dirname, 'mcp-service.ts'))}
  freshDatabase()
  for (let i = 0; ; i++) {
    const server = { name: 's' + i % 9, transport: 'stdio', command: 'c' + i, providers: ['claude', 'codex'] }
    await mcpService.saveServer(server)
    writeSync(1, 'saved\\n')
  }
`

/** Adds keys to its settings, as a running agent does, and prints each one after it was written. */
const AGENT = `
  import { readFileSync, renameSync, writeFileSync, writeSync } from 'node:fs'
  import { createRandom } from ${JSON.stringify(join(import.meta.dirname, '../../../../tests/support/random.ts'))}
  const random = createRandom(${seed})
  const file = process.env.HOME + '/.claude.json'
  for (;;) {
    await new Promise(resolve => setTimeout(resolve, random() * 200))
    const key = 'k' + performance.now()
    writeFileSync(file + '.agent', JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), [key]: 1 }))
    renameSync(file + '.agent', file)
    writeSync(1, key + '\\n')
  }
`

test(`a program that is killed while it saves servers harms no file of an agent, also while the agent writes it (seed ${seed})`, async () => {
  const random = createRandom(seed)
  const home = mkdtempSync(join(tmpdir(), 'tolvan-mcp-crash-'))
  const read = (file: string) => readFileSync(join(home, file), 'utf8')
  onTestFinished(() => rmSync(home, { recursive: true }))
  const start = (program: string) => {
    const env = { ...process.env, HOME: home }
    const child = spawn(process.execPath, ['--input-type=module', '-e', program], {
      env,
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    // Finish hooks run in reverse order, so the children are dead before their home is deleted.
    onTestFinished(() => kill(child))
    return child
  }
  // Must exist before the agent starts, since that reads the file before its first write.
  writeFileSync(join(home, '.claude.json'), '{"first":1}')
  const agent = start(AGENT)
  const written = collectLines(agent)

  for (let saves = 0; saves < SAVES;) {
    const saver = start(SAVER)
    const lines = collectLines(saver)
    const wanted = 1 + Math.floor(random() * 10)
    // One chunk can hold several lines or only part of one, so the count is checked again after
    // each.
    while (lines.length < wanted) await once(saver.stdout, 'data')
    // At any moment of the next save.
    await new Promise(resolve => setTimeout(resolve, random() * 20))
    await kill(saver)
    saves += lines.length
    expect(JSON.parse(read('.claude.json'))).toHaveProperty('first')
    // At least one save was reported before the kill, so this file has to be there.
    expect(parse(read('.codex/config.toml'))).toHaveProperty('mcp_servers')
  }

  await kill(agent)
  const kept = JSON.parse(read('.claude.json'))
  const lost = written.filter(key => !Object.hasOwn(kept, key))
  // No system can replace a file only if it is unchanged, so what the agent writes in that very instant is lost.
  expect(lost.length).toBeLessThan(2)
})

/**
 * Returns at once, and the array goes on growing while the program runs. After "k1\nk" it holds
 * "k1", and "k" waits in `rest` for the next chunk.
 */
function collectLines(program: ChildProcessByStdio<null, Readable, null>): string[] {
  const lines: string[] = []
  let rest = ''
  program.stdout.setEncoding('utf8').on('data', (text: string) => {
    const parts = (rest + text).split('\n')
    rest = parts.pop()!
    lines.push(...parts)
  })
  return lines
}

async function kill(program: ChildProcess): Promise<void> {
  // A program that has already ended sends no second "close", and waiting for it would hang.
  if (program.exitCode !== null || program.signalCode !== null) return
  program.kill('SIGKILL')
  // Unlike "exit", this comes after the output has ended, so the collected lines are complete.
  await once(program, 'close')
}
