// The second half of `npm start`, which runs on the program's own Node.js: builds the program if necessary, and starts
// it.
import { ensureBuilt, runBuild } from './build.ts'
import { personsEnvironment } from './persons-environment.ts'
import { follow } from './run-script.mjs'

const env = personsEnvironment(process.env)
follow(runBuild(await ensureBuilt(), process.argv.slice(2), { stdio: 'inherit', env }))
