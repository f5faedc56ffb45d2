// Runs tests of a file in a process of its own, or the whole file if none is named. Fails unless the last of them passed,
// or any test of the file.
import { createVitest } from 'vitest/node'

const [project = '', file = '', ...testIds] = process.argv.slice(2)
const vitest = await createVitest({ watch: false })
await vitest.standalone()
const chosen = vitest.getProjectByName(project).createSpecification(file, testIds.length > 0 ? { testIds } : undefined)
const { testModules } = await vitest.runTestSpecifications([chosen])
const passed = testModules.flatMap(module => [...module.children.allTests('passed')])
if (!passed.some(({ id }) => testIds.length === 0 || id === testIds.at(-1))) process.exitCode = 1
await vitest.exit()
