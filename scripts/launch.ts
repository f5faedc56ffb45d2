// The second half of `npm start`, which runs on the program's own Node.js: builds the program if necessary, and starts
// it.
import { ensureBuilt, runBuild } from './build.ts'
import { root } from './install.mjs'
import { personsEnvironment } from './persons-environment.ts'
import { follow } from './run-script.mjs'
import { whyNotWritten } from './why-not-written.mjs'

const env = personsEnvironment(process.env)
const build = await ensureBuilt().catch((error: unknown) => {
  const reason = whyNotWritten(error, root)
  if (!reason) throw error
  console.error(reason)
  process.exit(1)
})
follow(runBuild(build, process.argv.slice(2), { stdio: 'inherit', env }))
