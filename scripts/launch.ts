// The second half of `npm start`, which runs on the program's own runtime: builds the program if necessary, and starts
// it.
import { whyNoDisplay, whyNoWindow } from '../src/shell/index.ts'
import { ensureBuilt, runBuild } from './build.ts'
import { installMissingPrograms } from './missing-programs.ts'
import { personsEnvironment } from './persons-environment.ts'
import { follow } from './run-script.mjs'

const args = process.argv.slice(2)
const options = { headless: args.includes('--headless') }
// Where no window can be shown, nothing is installed for it.
if (!whyNoDisplay(options)) await installMissingPrograms()
const reason = whyNoWindow(options)
if (reason) {
  console.error(reason)
  process.exit(1)
}

follow(runBuild(await ensureBuilt(), args, { stdio: 'inherit', env: personsEnvironment(process.env) }))
