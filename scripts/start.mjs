// `npm start`: installs what is missing and opens the program. Runs on the machine's own Node.js.
import { spawn } from 'node:child_process'
import { join } from 'node:path'

import { handOver, userDataFolder } from '../src/shell/system/hand-over.js'
import { installPackages, root, runtime } from './install.mjs'

const args = process.argv.slice(2)

// If the program is running already, its window comes to the front at once, even if the source has changed.
const userData = args.find(arg => arg.startsWith('--user-data='))?.slice('--user-data='.length)
if ((await handOver(userData ?? userDataFolder(), args)) === 'taken') process.exit(0)

installPackages({ toRun: true })
const child = spawn(runtime(), [join(root, 'scripts/launch.ts'), ...args], { stdio: 'inherit' })
for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP'])) {
  // On Windows, the program gets Ctrl+C from the terminal itself, and a signal from here would kill it at once.
  process.on(signal, () => process.platform !== 'win32' && child.kill(signal))
}
child.on('exit', (code, signal) => process.exit(signal ? 1 : (code ?? 1)))
