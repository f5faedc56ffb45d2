import { spawnSync } from 'node:child_process'
import { join } from 'node:path'

import { startVitest, type TestCase, type TestModule } from 'vitest/node'

import { ensureBuilt } from './build.ts'

/**
 * Races come one or two at a time. When more than this fails, the code is broken, and running all of it again, one
 * after the other, could take hours.
 */
const MOST_RUN_AGAIN = 10

interface Failure {
  readonly name: string
  /** The tests that did not pass because of it. */
  readonly tests: readonly TestCase[]
  /** The arguments with which `run-alone.ts` runs it again. */
  readonly alone: readonly string[]
}

/** A file that cannot be loaded has no tests that could fail or run again. */
const isLoaded = (module: TestModule) => module.diagnostic().collectDuration > 0

/** If a hook such as `beforeAll` fails, its tests do not run, so the whole file counts as one failure. */
function failuresOf(module: TestModule): Failure[] {
  const file = module.relativeModuleId
  const alone = [module.project.name, module.moduleId]
  const tests = [...module.children.allTests()]
  if ([module, ...module.children.allSuites()].some(suite => suite.errors().length > 0)) {
    const missing = tests.filter(test => test.options.mode === 'run' && test.result().state !== 'passed')
    return [{ name: file, tests: missing, alone }]
  }
  return tests.flatMap((test, index) => {
    if (test.result().state !== 'failed') return []
    // The steps of a journey build on those before them.
    const ids = tests.slice(0, index + 1).map(({ id }) => id)
    return [{ name: `${file} > ${test.fullName}`, tests: [test], alone: [...alone, ...ids] }]
  })
}

function passesAlone({ name, alone }: Failure): boolean {
  console.log(`\nRunning once more, alone: ${name}`)
  const script = join(import.meta.dirname, 'run-alone.ts')
  return spawnSync(process.execPath, [script, ...alone], { stdio: 'inherit' }).status === 0
}

// Journeys run the built program, so it is built once before they start.
await ensureBuilt()
const vitest = await startVitest('test', process.argv.slice(2), { run: true, watch: false })
const modules = vitest.state.getTestModules()
// Errors that were thrown outside of all tests, for example by a timer that outlives its test.
const stray = vitest.state.getUnhandledErrors().length
await vitest.close()

const failures = modules.filter(isLoaded).flatMap(failuresOf)
const canBeRaces = failures.length <= MOST_RUN_AGAIN
const races = canBeRaces ? failures.filter(passesAlone) : []
if (!canBeRaces) console.log(`${failures.length} failures are too many for races, so none of them ran again.`)
if (races.length > 0) {
  console.log('\nRaces, which failed at first and then passed alone. Mend them before anything else:')
  console.log(races.map(({ name }) => `  ${name}\n`).join(''))
}

const tests = modules.flatMap(module => [...module.children.allTests()])
const unfinished = new Set(failures.flatMap(failure => failure.tests))
const skipped = tests.filter(test => test.result().state === 'skipped' && !unfinished.has(test)).length
const passed =
  tests.filter(test => test.result().state === 'passed').length + races.flatMap(failure => failure.tests).length
const failed =
  failures
    .filter(failure => !races.includes(failure))
    // A hook can also fail after all tests have passed.
    .reduce((sum, failure) => sum + Math.max(1, failure.tests.length), 0) +
  modules.filter(module => module.state() === 'failed' && !isLoaded(module)).length +
  stray

if (skipped > 0) console.log(`${skipped} skipped`)
console.log(`${passed} passed, ${failed} failed`)
// The first run has set it to 1.
if (races.length > 0 && failed === 0) process.exitCode = 0
