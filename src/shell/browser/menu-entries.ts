import { globSync, readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

import { PRODUCT_NAME } from '#shared/product.ts'

interface Entries {
  patterns: string[]
  /** The file of an entry that names the profile, if the entry is a folder. */
  settings?: string
  encoding?: BufferEncoding
}

function entriesOf(system: NodeJS.Platform, home: string, env: NodeJS.ProcessEnv): Entries {
  if (system === 'darwin') {
    const patterns = [join(home, 'Applications/* Apps.localized', `${PRODUCT_NAME}*.app`)]
    return { patterns, settings: 'Contents/Info.plist' }
  }
  if (system === 'win32') {
    const menu = join(env.APPDATA || join(home, 'AppData/Roaming'), 'Microsoft/Windows/Start Menu/Programs')
    return { patterns: ['', '*'].map(folder => join(menu, folder, `${PRODUCT_NAME}*.lnk`)), encoding: 'utf16le' }
  }
  const data = env.XDG_DATA_HOME || join(home, '.local/share')
  return {
    patterns: [join(data, 'applications'), join(home, '.gnome/apps')].map(dir => `${dir}/chrom*-Default.desktop`),
  }
}

/**
 * Installing the application also adds an entry to the person's application menu, which would start the browser without
 * this program. This removes the entries of our profile.
 */
export function removeMenuEntries(
  profile: string,
  system = process.platform,
  home = homedir(),
  env: NodeJS.ProcessEnv = process.env,
): void {
  const { patterns, settings = '', encoding = 'utf8' } = entriesOf(system, home, env)
  const remove = () => {
    for (const entry of globSync(patterns)) {
      const isOurs = readFileSync(join(entry, settings)).includes(profile, 0, encoding)
      if (isOurs) rmSync(entry, { recursive: true, force: true })
    }
  }
  // The browser writes the entry some time after the installation.
  for (const delay of [1000, 5000, 20_000]) setTimeout(remove, delay).unref()
}
