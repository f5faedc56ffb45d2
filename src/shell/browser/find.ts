import { accessSync, constants } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

type Environment = Record<string, string | undefined>

const ON_PATH = ['google-chrome-stable', 'google-chrome', 'chromium', 'chromium-browser', 'microsoft-edge-stable']
/** Chrome comes last, since it is often the browser that the person uses, and macOS hands addresses to either of them. */
const ON_MAC = ['Chromium', 'Microsoft Edge', 'Google Chrome']
const ON_WINDOWS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
]

function canRun(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** The browser that shows the window: the one that `TOLVAN_BROWSER` names, or the first installed one. */
export function findBrowser(env: Environment = process.env, platform = process.platform): string | undefined {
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
  return ON_PATH.flatMap(name => folders.map(folder => join(folder, name))).find(canRun)
}

/**
 * Returns one sentence that says why no window can be shown here and what helps, or undefined when one can be shown.
 */
export function whyNoWindow(
  { headless }: { headless: boolean },
  env: Environment = process.env,
  platform = process.platform,
): string | undefined {
  if (!findBrowser(env, platform)) {
    if (env.TOLVAN_BROWSER) return `TOLVAN_BROWSER names ${env.TOLVAN_BROWSER}, which is not a program that can be run.`
    const help =
      platform === 'linux'
        ? 'install it with "sudo apt-get install chromium" (or your system\'s package of it)'
        : 'install Google Chrome or Microsoft Edge'
    return `Tolvan shows its window with Chromium, Chrome or Edge, and found none: ${help}.`
  }
  if (platform === 'linux' && !headless && !env.DISPLAY && !env.WAYLAND_DISPLAY) {
    return 'Tolvan needs a display and found none: start it in a desktop session, or with "xvfb-run npm start".'
  }
  return undefined
}
