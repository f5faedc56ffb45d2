// `npm run bench [-- words]`: runs the measurements whose names contain all words. Exits with 1 when a limit is
// exceeded.
import { globSync } from 'node:fs'
import { join } from 'node:path'

import type { BenchRow } from '../tests/support/bench.ts'

const root = join(import.meta.dirname, '..')
const words = process.argv.slice(2).map(word => word.toLowerCase())

for (const file of globSync('tests/bench/*.ts', { cwd: root }).toSorted()) {
  const { rows } = (await import(join(root, file))) as { rows: BenchRow[] }
  for (const { name, limit, unit, run } of rows) {
    if (!words.every(word => name.toLowerCase().includes(word))) continue
    try {
      const value = await run()
      const isOver = !(value <= limit)
      if (isOver) process.exitCode = 1
      const figure = `${value.toFixed(2)} ${unit}`.padStart(18)
      console.log(`${isOver ? 'OVER' : 'ok  '} ${figure}  (at most ${limit})  ${name}`)
    } catch (error) {
      process.exitCode = 1
      console.log(`FAIL ${' '.repeat(18)}  (at most ${limit})  ${name}\n${String(error)}`)
    }
  }
}
process.exit()
