import { startVitest } from 'vitest/node'

import { ensureBuilt } from './build.ts'

// Journeys drive the built program: build once, before they all ask for it.
await ensureBuilt()
const vitest = await startVitest('test', process.argv.slice(2), { run: true, watch: false })
const modules = vitest.state.getTestModules()
const tests = modules.flatMap(module => [...module.children.allTests()])
const count = (state: string) => tests.filter(test => test.result().state === state).length
// A file that cannot even be loaded has no tests to fail.
const broken = modules.filter(module => module.state() === 'failed' && module.errors().length > 0).length
// What is thrown outside of every test, as by a timer that outlives its test.
const stray = vitest.state.getUnhandledErrors().length
await vitest.close()

if (count('skipped') > 0) console.log(`${count('skipped')} skipped`)
console.log(`${count('passed')} passed, ${count('failed') + broken + stray} failed`)
