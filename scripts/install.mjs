// Plain JavaScript, since it runs on the machine's own Node.js before the program's runtime is installed.
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = join(dirname(fileURLToPath(import.meta.url)), '..')

/** @typedef {Record<string, { version?: string, optional?: boolean, dev?: boolean }>} Packages */

const readPackages = (/** @type {string} */ file) =>
  /** @type {{ packages: Packages }} */ (JSON.parse(readFileSync(join(root, file), 'utf8'))).packages

/** Npm keeps a list of the installed packages in `node_modules`. */
function installedPackages() {
  try {
    return readPackages('node_modules/.package-lock.json')
  } catch {
    return {}
  }
}

/** Where the program's Node.js is moved that runs this script. The next start deletes it. */
const leftOver = join(root, 'node_modules.old')

/**
 * Under npm, this script can run on the program's own Node.js. Windows deletes no running program, so npm could not
 * replace the packages. Returns the program to run npm with.
 */
function leavePackages() {
  const { execPath } = process
  const place = relative(join(root, 'node_modules'), execPath)
  if (place.startsWith('..') || isAbsolute(place)) return execPath
  mkdirSync(leftOver, { recursive: true })
  const moved = join(leftOver, `${process.pid}-${basename(execPath)}`)
  renameSync(execPath, moved)
  return moved
}

/**
 * Installs the packages unless the right ones are there. With `toRun`, it leaves out what only developers need, unless
 * some of that is there already.
 */
export function installPackages({ toRun = false } = {}) {
  try {
    rmSync(leftOver, { recursive: true, force: true })
  } catch {
    // A program that was started from there still runs.
  }
  const installed = installedPackages()
  const withTools = !toRun || Object.values(installed).some(({ dev }) => dev)
  const locked = readPackages('package-lock.json')
  const isComplete = Object.entries(locked).every(
    // Optional packages may be for another system.
    ([name, { version, optional, dev }]) =>
      name === '' || installed[name]?.version === version || (optional && !installed[name]) || (dev && !withTools),
  )
  // A package that is no longer wanted can hide another version of itself from the packages that use it.
  if (isComplete && Object.keys(installed).every(name => locked[name])) return
  console.log('Installing packages…')
  const npm = process.env.npm_execpath
  const options = ['--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error']
  const args = ['ci', ...options, ...(withTools ? [] : ['--omit=dev'])]
  const node = leavePackages()
  const { status } = npm
    ? spawnSync(node, [npm, ...args], { cwd: root, stdio: 'inherit' })
    : spawnSync('npm', args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' })
  if (status !== 0) {
    // If the packages are still there, the next start needs it in its place.
    if (node !== process.execPath && existsSync(dirname(process.execPath))) renameSync(node, process.execPath)
    console.error('The packages could not be installed. Try "npm ci" and read what it says.')
    process.exit(status ?? 1)
  }
}

/** Where the program's Node.js can be for a system, relative to `node_modules`. */
export function runtimePaths({ platform = process.platform, arch = process.arch } = {}) {
  const [system, program] = platform === 'win32' ? ['win', 'node.exe'] : [platform, 'node']
  return [`node-${system}-${arch}`, `node-bin-${system}-${arch}`].map(name => `${name}/bin/${program}`)
}

/** The path of the Node.js that comes with the program. */
export function runtime() {
  const path = runtimePaths()
    .map(name => join(root, 'node_modules', name))
    .find(existsSync)
  if (!path) {
    console.error(`Tolvan has no runtime for ${process.platform} on ${process.arch}.`)
    process.exit(1)
  }
  return path
}
