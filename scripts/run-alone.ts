// Runs one test in a process of its own, or a whole file if no test is named. Fails unless something passed.
import { createVitest } from 'vitest/node'

const [project = '', file = '', test] = process.argv.slice(2)
const vitest = await createVitest({ watch: false })
await vitest.standalone()
const chosen = vitest.getProjectByName(project).createSpecification(file, test ? { testIds: [test] } : undefined)
const { testModules } = await vitest.runTestSpecifications([chosen])
if (!testModules.some(module => !module.children.allTests('passed').next().done)) process.exitCode = 1
await vitest.exit()
