// Plain JavaScript that runs on any Node.js, because the start script uses it before anything is installed.
import { accessSync, constants, readFileSync, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, delimiter, join } from 'node:path'

/** @typedef {Record<string, string | undefined>} Environment */

const ON_PATH = ['google-chrome-stable', 'google-chrome', 'chromium', 'chromium-browser', 'microsoft-edge-stable']
/** Chrome comes last, since it is often the browser that the person uses, and macOS hands addresses to either of them. */
const ON_MAC = ['Chromium', 'Microsoft Edge', 'Google Chrome']
const ON_WINDOWS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
]

/** @param {string} path */
function canRun(path) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/**
 * Returns the browser that shows the window: the one that `TOLVAN_BROWSER` names, or the first installed one.
 * @param {Environment} env
 * @returns {string | undefined}
 */
export function findBrowser(env = process.env, platform = process.platform) {
  if (env.TOLVAN_BROWSER) return canRun(env.TOLVAN_BROWSER) ? env.TOLVAN_BROWSER : undefined
  if (platform === 'darwin') {
    const folders = ['/Applications', join(homedir(), 'Applications')]
    return ON_MAC.flatMap(name => folders.map(folder => `${folder}/${name}.app/Contents/MacOS/${name}`)).find(canRun)
  }
  if (platform === 'win32') {
    const roots = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter(root => root !== undefined)
    return ON_WINDOWS.flatMap(program => roots.map(root => join(root, program))).find(canRun)
  }
  const folders = (env.PATH ?? '').split(delimiter).filter(folder => folder !== '')
  const installed = ON_PATH.flatMap(name => folders.map(folder => join(folder, name))).filter(canRun)
  return installed.find(path => !isSnap(path)) ?? installed[0]
}

/**
 * Snaps may not open a profile in the program's folder. A browser can also be a script that starts one.
 * @param {string} path
 */
function isSnap(path) {
  try {
    const program = realpathSync(path)
    return (
      basename(program) === 'snap' ||
      (statSync(program).size < 10_000 && /\/snap\//.test(readFileSync(program, 'utf8')))
    )
  } catch {
    return false
  }
}

/** Ubuntu's package of Chromium only installs a snap. */
export function isUbuntu() {
  try {
    return /^ID="?ubuntu"?$/m.test(readFileSync('/etc/os-release', 'utf8'))
  } catch {
    return false
  }
}

/**
 * Returns one sentence if there is no screen for a window.
 * @param {{ headless: boolean }} options
 * @param {Environment} env
 * @returns {string | undefined}
 */
export function whyNoDisplay({ headless }, env = process.env, platform = process.platform) {
  if (platform !== 'linux' || headless || env.DISPLAY || env.WAYLAND_DISPLAY) return undefined
  return 'Tolvan needs a display and found none: start it in a desktop session, or with "xvfb-run npm start".'
}

/**
 * Returns one sentence that says why no window can be shown here and what helps, or undefined when one can be shown.
 * @param {{ headless: boolean }} options
 * @param {Environment} env
 * @returns {string | undefined}
 */
export function whyNoWindow(options, env = process.env, platform = process.platform) {
  const noDisplay = whyNoDisplay(options, env, platform)
  if (noDisplay || findBrowser(env, platform)) return noDisplay
  if (env.TOLVAN_BROWSER) return `TOLVAN_BROWSER names ${env.TOLVAN_BROWSER}, which is not a program that can be run.`
  const help =
    platform === 'linux' && !isUbuntu()
      ? 'install it with "sudo apt-get install chromium" (or your system\'s package of it)'
      : 'install Google Chrome or Microsoft Edge'
  return `Tolvan shows its window with Chromium, Chrome or Edge, and found none: ${help}.`
}
