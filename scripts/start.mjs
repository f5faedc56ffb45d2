// `npm start`: sets up all that is needed and opens the program. Runs on the machine's own Node.js.
import { spawn } from 'node:child_process'
import { join } from 'node:path'

import { handOver, userDataFolder } from '../src/shell/system/hand-over.js'
import { installPackages, root, runtime } from './install.mjs'

const args = process.argv.slice(2)

// A window that is open comes to the front at once, whatever has changed in this folder since.
const userData = args.find(arg => arg.startsWith('--user-data='))?.slice('--user-data='.length)
if ((await handOver(userData ?? userDataFolder(), args)) === 'taken') process.exit(0)

installPackages()
const child = spawn(runtime(), [join(root, 'scripts/launch.ts'), ...args], { stdio: 'inherit' })
for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP']))
  process.on(signal, () => child.kill(signal))
child.on('exit', (code, signal) => process.exit(signal ? 1 : (code ?? 1)))
