// `npm run dev`: builds the window, and runs the main process from source. It starts again when its source changes.
import { execSync, spawn } from 'node:child_process'
import { cpSync } from 'node:fs'
import { join } from 'node:path'

import { root } from './install.mjs'
import { personsEnvironment } from './persons-environment.ts'
import { follow } from './run-script.mjs'

const home = join(root, 'dist/dev')
execSync('vite build --outDir ../../dist/dev/renderer', { cwd: root, stdio: 'inherit' })
cpSync(join(root, 'migrations'), join(home, 'migrations'), { recursive: true })
const args = ['--watch', join(root, 'src/main/index.ts'), ...process.argv.slice(2)]
follow(spawn(process.execPath, args, { stdio: 'inherit', env: personsEnvironment(process.env) }))
