// Plain JavaScript, since `npm test` uses it before the program's runtime is installed.
import { spawnSync } from 'node:child_process'
import { delimiter } from 'node:path'

export function has(/** @type {string} */ program) {
  const path = [process.env.PATH, '/usr/sbin', '/sbin'].join(delimiter)
  return spawnSync('sh', ['-c', 'command -v "$0"', program], { env: { ...process.env, PATH: path } }).status === 0
}

/**
 * Installs packages of Debian and its relatives. Without `isLean` also what they recommend, which for a browser are
 * graphics drivers and fonts. Returns whether that succeeded.
 *
 * @param {string[]} packages
 * @param {{ isLean?: boolean; withSudo?: boolean }} [options]
 */
export function installWithApt(packages, { isLean = false, withSudo = false } = {}) {
  const install = `apt-get install -y ${isLean ? '--no-install-recommends ' : ''}${packages.join(' ')}`
  const line = `export DEBIAN_FRONTEND=noninteractive; apt-get update -qq && ${install} >/dev/null`
  const [program, ...args] = [...(withSudo ? ['sudo'] : []), 'sh', '-c', line]
  return spawnSync(program, args, { stdio: 'inherit' }).status === 0
}
