// `npm start`: installs what is missing and opens the program. Runs on the machine's own Node.js.
import { whyNoDisplay, whyNoWindow } from '../src/shell/browser/find.js'
import { handOver, userDataFolder } from '../src/shell/system/hand-over.js'
import { installPackages } from './install.mjs'
import { runScript } from './run-script.mjs'
import { findMissingPackages, installSystemPackages } from './system-programs.mjs'

const args = process.argv.slice(2)

// If the program is running already, its window comes to the front at once, even if the source has changed.
const userData = args.find(arg => arg.startsWith('--user-data='))?.slice('--user-data='.length)
if ((await handOver(userData ?? userDataFolder(), args)) === 'taken') process.exit(0)

const options = { headless: args.includes('--headless') }
// Where no window can be shown, nothing is installed for it.
if (!whyNoDisplay(options)) await installSystemPackages(findMissingPackages())
const reason = whyNoWindow(options)
if (reason) {
  console.error(reason)
  process.exit(1)
}

await installPackages({ toRun: true })
runScript('launch', args)
