import { execFile } from 'node:child_process'
import { globSync, readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

import { powershellArgs } from '#shared/powershell.ts'
import { PRODUCT_NAME } from '#shared/product.ts'

const run = promisify(execFile)

export interface Desktop {
  system: NodeJS.Platform
  home: string
  env: NodeJS.ProcessEnv
  /** Prints the path of the folder whose files lie on the Desktop. It has another name in each language. */
  printDesktop: () => Promise<{ stdout: string }>
}

const thisDesktop = (): Desktop => ({
  system: process.platform,
  home: homedir(),
  env: process.env,
  printDesktop: () =>
    process.platform === 'win32'
      ? run('powershell.exe', powershellArgs("[Environment]::GetFolderPath('Desktop')"), { windowsHide: true })
      : run('xdg-user-dir', ['DESKTOP']),
})

interface Entries {
  patterns: string[]
  /** The file of an entry that names the profile, if the entry is a folder. */
  settings?: string
  encoding?: BufferEncoding
}

function entriesOf({ system, home, env }: Desktop, desktop: string): Entries {
  if (system === 'darwin') {
    const patterns = [join(home, 'Applications/* Apps.localized', `${PRODUCT_NAME}*.app`)]
    return { patterns, settings: 'Contents/Info.plist' }
  }
  if (system === 'win32') {
    const menu = join(env.APPDATA || join(home, 'AppData/Roaming'), 'Microsoft/Windows/Start Menu/Programs')
    const folders = [menu, join(menu, '*'), desktop]
    return { patterns: folders.map(folder => join(folder, `${PRODUCT_NAME}*.lnk`)), encoding: 'utf16le' }
  }
  const menu = join(env.XDG_DATA_HOME || join(home, '.local/share'), 'applications')
  const folders = [menu, join(home, '.gnome/apps'), desktop]
  return { patterns: folders.flatMap(folder => ['chrom', 'msedge'].map(name => `${folder}/${name}*-Default.desktop`)) }
}

function remove(profile: string, { patterns, settings = '', encoding }: Entries): void {
  // As bytes: a text in UTF-16 would be found only where it begins at an even place.
  const name = Buffer.from(profile, encoding)
  for (const entry of globSync(patterns)) {
    try {
      if (readFileSync(join(entry, settings)).includes(name)) rmSync(entry, { recursive: true, force: true })
    } catch {
      // The entry cannot be read, or is gone already.
    }
  }
}

/**
 * The browser adds the window to the person's menu and Desktop. Such an entry starts the browser without this program,
 * and then keeps this program from using the profile. This removes the entries of our profile; call it whenever the
 * window has opened. The browser writes them some time after it has installed the application (`isNew`).
 */
export function removeNewEntries(profile: string, isNew: boolean, desktop = thisDesktop()): void {
  // There the window lives in the application that is the entry.
  if (desktop.system === 'darwin') return
  const usual = join(desktop.home, 'Desktop')
  const find = async () => (await desktop.printDesktop()).stdout.trim() || usual
  let folder: Promise<string> | undefined
  const clean = async () => {
    folder ??= find().catch(() => usual)
    remove(profile, entriesOf(desktop, await folder))
  }
  for (const delay of isNew ? [1000, 5000, 20_000] : [20_000]) setTimeout(() => void clean(), delay).unref()
}

/** Removes the entry that could not go while the browser ran. Call it whenever the browser has ended. */
export function removeLeftEntry(profile: string, desktop = thisDesktop()): void {
  if (desktop.system === 'darwin') remove(profile, entriesOf(desktop, ''))
}
