// Plain JavaScript that runs on any Node.js, because the start script uses it before anything is installed.
import { createHash } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { connect } from 'node:net'
import { homedir, tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'

/** The operating system refuses longer socket paths. */
const LONGEST_SOCKET_PATH = 100
/** A program that does not answer within this time is stuck. */
const ANSWER_MS = 30_000

/**
 * Returns the folder for the program's own data: `tolvan` in the system's folder for application data.
 * @param {Record<string, string | undefined>} env
 * @returns {string}
 */
export function userDataFolder(env = process.env) {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support/tolvan')
  if (process.platform === 'win32') return join(env.APPDATA ?? join(homedir(), 'AppData/Roaming'), 'tolvan')
  return join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'tolvan')
}

/**
 * Returns the address on which the running program of a user-data folder listens for later starts.
 * @param {string} userData
 * @returns {string}
 */
export function instanceAddress(userData) {
  const folder = resolve(userData)
  const name = createHash('sha256').update(folder).digest('hex').slice(0, 32)
  if (process.platform === 'win32') return `\\\\.\\pipe\\tolvan-${name}`
  const beside = join(folder, 'instance.sock')
  if (Buffer.byteLength(beside) < LONGEST_SOCKET_PATH) return beside
  return join(tmpdir(), `tolvan-${process.getuid?.()}`, name)
}

/**
 * Whether the socket's folder belongs to another user. Any user can create folders in the directory for temporary
 * files, and a program that listens there would then be theirs.
 * @param {string} address
 * @returns {boolean}
 */
export function isTakenByOthers(address) {
  if (process.platform === 'win32') return false
  const folder = lstatSync(dirname(address), { throwIfNoEntry: false })
  return folder !== undefined && dirname(dirname(address)) === tmpdir() && folder.uid !== process.getuid?.()
}

/**
 * Hands the arguments of this start to the program that is already running. A program that is ending or stuck refuses
 * them.
 * @param {string} userData
 * @param {string[]} args
 * @returns {Promise<'taken' | 'refused' | 'nobody there'>}
 */
export function handOver(userData, args) {
  const address = instanceAddress(userData)
  if (isTakenByOthers(address)) return Promise.resolve('nobody there')
  return new Promise(done => {
    let isThere = false
    let answer = ''
    const socket = connect(address, () => {
      isThere = true
      // Not `end`: on Windows, that would also close the way back.
      socket.write(`${JSON.stringify(args)}\n`)
    })
    socket.setTimeout(ANSWER_MS, () => socket.destroy())
    socket.on('data', data => (answer += data))
    socket.on('error', () => {})
    socket.on('close', () => done(answer === 'ok' ? 'taken' : isThere ? 'refused' : 'nobody there'))
  })
}
