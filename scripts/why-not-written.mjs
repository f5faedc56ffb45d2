// Plain JavaScript, since it also runs on the machine's own Node.js.
import { accessSync, constants, existsSync, statfsSync } from 'node:fs'
import { join } from 'node:path'

const FULL = 'The disk is full. Make some room, and try again: Tolvan needs about 1 GB.'
/** The program could not be built with less. */
const LEAST_BYTES = 20_000_000

export function isDiskFull(/** @type {string} */ folder) {
  const { bavail, bsize } = statfsSync(folder)
  return bavail * bsize < LEAST_BYTES
}

/**
 * Says in a sentence what keeps files in the program's folder from being written. Returns undefined if the error has
 * another reason.
 *
 * @param {unknown} error
 * @param {string} root
 */
export function whyNotWritten(error, root) {
  const text = String(error)
  if (/ENOSPC|EDQUOT|no space left|quota exceeded/i.test(text)) return FULL
  if (!/EACCES|EPERM|permission denied/i.test(text)) return undefined
  const reason = `Some files in ${root} belong to somebody else, as after "sudo npm start".`
  return process.platform === 'win32'
    ? reason
    : `${reason} Type this, and try again: sudo chown -R "$(id -un)" "${root}"`
}

/**
 * The same for npm, which does not tell other programs why it has failed.
 *
 * @param {string} root
 */
export function whyNoPackages(root) {
  if (isDiskFull(root)) return FULL
  try {
    for (const folder of [root, join(root, 'node_modules')]) if (existsSync(folder)) accessSync(folder, constants.W_OK)
    return undefined
  } catch (error) {
    return whyNotWritten(error, root)
  }
}
