// `npm start`: installs what is missing and opens the program. Runs on the machine's own Node.js.
import { handOver, userDataFolder } from '../src/shell/system/hand-over.js'
import { installPackages } from './install.mjs'
import { runScript } from './run-script.mjs'

const args = process.argv.slice(2)

// If the program is running already, its window comes to the front at once, even if the source has changed.
const userData = args.find(arg => arg.startsWith('--user-data='))?.slice('--user-data='.length)
if ((await handOver(userData ?? userDataFolder(), args)) === 'taken') process.exit(0)

installPackages({ toRun: true })
runScript('launch', args)
