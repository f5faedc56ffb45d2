import { startVitest } from 'vitest/node'

import { ensureBuilt } from './build.ts'

// Journeys run the built program, so it is built once before they start.
await ensureBuilt()
const vitest = await startVitest('test', process.argv.slice(2), { run: true, watch: false })
const modules = vitest.state.getTestModules()
const tests = modules.flatMap(module => [...module.children.allTests()])
const count = (state: string) => tests.filter(test => test.result().state === state).length
// A file that cannot be loaded has no tests that could fail.
const broken = modules.filter(module => module.state() === 'failed' && module.errors().length > 0).length
// Errors that were thrown outside of all tests, for example by a timer that outlives its test.
const stray = vitest.state.getUnhandledErrors().length
await vitest.close()

if (count('skipped') > 0) console.log(`${count('skipped')} skipped`)
console.log(`${count('passed')} passed, ${count('failed') + broken + stray} failed`)
