// The second half of `npm start`, which runs on the program's own runtime: builds the program if necessary, and starts
// it.
import { whyNoWindow } from '../src/shell/index.ts'
import { ensureBuilt, runBuild } from './build.ts'
import { personsEnvironment } from './persons-environment.ts'

const args = process.argv.slice(2)
const reason = whyNoWindow({ headless: args.includes('--headless') })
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
