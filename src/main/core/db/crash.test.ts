import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, expect, test } from 'vitest'

import { all, closeDatabase, db, sqlite } from './connection.ts'
import { initializeDatabase } from './initialize.ts'
import { MIGRATIONS } from './testing.ts'

const folder = mkdtempSync(join(tmpdir(), 'tolvan-crash-'))
const options = { userDataPath: folder, migrationsPath: MIGRATIONS }
afterEach(() => {
  closeDatabase()
  rmSync(folder, { recursive: true })
})

/** Inserts rows one by one until it is killed, and prints each one after it was stored. */
const WRITER = `
  import { writeSync } from 'node:fs'
  import { db, initializeDatabase, run } from ${JSON.stringify(join(import.meta.dirname, 'index.ts'))}
  initializeDatabase(${JSON.stringify(options)})
  for (let i = 0; ; i++) {
    const key = process.argv[1] + ':' + i
    run(db.insertInto('kv').values({ key, value: 'x'.repeat((i * 997) % 40_000) }))
    writeSync(1, key + '\\n')
  }
`

test('a killed process loses nothing that it had stored', async () => {
  const stored: string[] = []
  for (const [round, killAt] of [1, 40, 150].entries()) {
    const writer = spawn(process.execPath, ['--input-type=module', '-e', WRITER, `r${round}`], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    let output = ''
    writer.stdout.setEncoding('utf8').on('data', text => {
      output += text
      if (output.split('\n').length > killAt) writer.kill('SIGKILL')
    })
    const [, signal] = (await once(writer, 'close')) as unknown[]
    expect(signal).toBe('SIGKILL')
    stored.push(...output.split('\n').slice(0, -1))

    initializeDatabase(options)
    expect(sqlite().prepare('PRAGMA integrity_check').all()).toEqual([{ integrity_check: 'ok' }])
    const found = new Set(all(db.selectFrom('kv').select('key')).map(row => row.key))
    expect(stored.filter(key => !found.has(key))).toEqual([])
    closeDatabase()
  }
})
