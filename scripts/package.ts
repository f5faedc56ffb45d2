// `npm run package`: makes the archive from which people install the program on this system.
import { join } from 'node:path'

import packageJson from '../package.json' with { type: 'json' }
import { root } from './install.mjs'
import { packProgram } from './pack.ts'

const archive = await packProgram({ version: packageJson.version, folder: join(root, 'release') })
console.log(`Made ${archive}`)
