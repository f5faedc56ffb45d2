// The second half of `npm start`, which runs on the program's own runtime: builds the program if necessary, and starts
// it.
import { whyNoDisplay, whyNoWindow } from '../src/shell/index.ts'
import { ensureBuilt, runBuild } from './build.ts'
import { installMissingPrograms } from './missing-programs.ts'
import { personsEnvironment } from './persons-environment.ts'

const args = process.argv.slice(2)
const options = { headless: args.includes('--headless') }
// Where no window can be shown, nothing is installed for it.
if (!whyNoDisplay(options)) await installMissingPrograms()
const reason = whyNoWindow(options)
if (reason) {
  console.error(reason)
  process.exit(1)
}

const child = runBuild(await ensureBuilt(), args, { stdio: 'inherit', env: personsEnvironment(process.env) })
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  // On Windows, the program gets Ctrl+C from the terminal itself, and a signal from here would kill it at once.
  process.on(signal, () => process.platform !== 'win32' && child.kill(signal))
}
child.on('exit', (code, signal) => process.exit(signal ? 1 : (code ?? 1)))
