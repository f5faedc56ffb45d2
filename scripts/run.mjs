// `node scripts/run.mjs NAME ARGUMENTS`: runs `NAME.ts` of this folder on the program's own Node.js, and installs what
// is missing for that. The scripts in `package.json` start with it, since npm runs them on the machine's Node.js, which
// may not know TypeScript.
import { installPackages } from './install.mjs'
import { runScript } from './run-script.mjs'
import { installSystemPackages } from './system-programs.mjs'

const [name = '', ...args] = process.argv.slice(2)
await installSystemPackages()
// Whoever only packages the program needs no tools for development.
await installPackages({ toRun: name === 'package' })
runScript(name, args)
