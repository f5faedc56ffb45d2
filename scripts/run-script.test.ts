import { spawn } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

import { expect, onTestFinished, test } from 'vitest'

import { root, runtimePaths } from './install.mjs'

const SCRIPT = `
import { execFileSync } from 'node:child_process'
const node: string = execFileSync('node', ['-p', 'process.execPath'], { encoding: 'utf8' })
process.on('SIGTERM', () => process.exit(7))
setInterval(() => {}, 1000)
console.log(JSON.stringify([node.trim(), ...process.argv.slice(2)]))`

test('a script gets its arguments, the right Node.js and signals, and its exit code counts', async () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-script-')))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const node = join(folder, 'node_modules', runtimePaths()[0]!)
  for (const path of [dirname(node), join(folder, 'scripts')]) mkdirSync(path, { recursive: true })
  symlinkSync(process.execPath, node)
  for (const name of ['install.mjs', 'run-script.mjs', 'why-not-written.mjs']) {
    copyFileSync(join(root, 'scripts', name), join(folder, 'scripts', name))
  }
  writeFileSync(join(folder, 'scripts/greet.ts'), SCRIPT)

  const start = `import { runScript } from '${folder}/scripts/run-script.mjs'; runScript('greet', ['a b', '--c'])`
  const options = { env: { ...process.env, PATH: '/usr/bin:/bin' } }
  const child = spawn(process.execPath, ['--input-type=module', '-e', start], options)
  const ended = new Promise(done => child.once('exit', done))
  const printed = await new Promise<string>(done => child.stdout.once('data', data => done(String(data))))
  expect(JSON.parse(printed)).toEqual([process.execPath, 'a b', '--c'])
  child.kill('SIGTERM')
  expect(await ended).toBe(7)
})
