// Plain JavaScript: runs on the machine's own Node.js, before the program's runtime is there.
import { spawnSync } from 'node:child_process'
import { copyFileSync, existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const lock = join(root, 'package-lock.json')
/** The lock file of the last installation that went well. */
const installed = join(root, 'node_modules/.installed-lock.json')

function isUpToDate() {
  return existsSync(installed) && readFileSync(installed, 'utf8') === readFileSync(lock, 'utf8')
}

/** Installs the packages unless the right ones are there. */
export function installPackages() {
  if (isUpToDate()) return
  console.log('Installing packages…')
  const npm = process.env.npm_execpath
  const args = ['ci', '--no-audit', '--no-fund', '--loglevel=error']
  const { status } = npm
    ? spawnSync(process.execPath, [npm, ...args], { cwd: root, stdio: 'inherit' })
    : spawnSync('npm', args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' })
  if (status !== 0) {
    console.error('The packages could not be installed. Try "npm ci" and read what it says.')
    process.exit(status ?? 1)
  }
  copyFileSync(lock, installed)
}

/** The runtime that the program brings along. */
export function runtime() {
  const names = [
    `node-${process.platform === 'win32' ? 'win' : process.platform}-${process.arch}`,
    `node-bin-${process.platform}-${process.arch}`,
  ]
  const program = process.platform === 'win32' ? 'node.exe' : 'node'
  const path = names.map(name => join(root, 'node_modules', name, 'bin', program)).find(existsSync)
  if (!path) {
    console.error(`Tolvan has no runtime for ${process.platform} on ${process.arch}.`)
    process.exit(1)
  }
  return path
}
