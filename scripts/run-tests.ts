import { startVitest } from 'vitest/node'

import { ensureBuilt } from './build.ts'

// Journeys drive the built program: build once, before they all ask for it.
await ensureBuilt()
const vitest = await startVitest('test', process.argv.slice(2), { run: true, watch: false })
const tests = vitest.state.getTestModules().flatMap(module => [...module.children.allTests()])
const count = (state: string) => tests.filter(test => test.result().state === state).length
await vitest.close()

const skipped = count('skipped')
console.log(`${count('passed')} passed, ${count('failed')} failed${skipped > 0 ? `, ${skipped} skipped` : ''}`)
