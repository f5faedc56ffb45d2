import { globSync, readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

import { PRODUCT_NAME } from '#shared/product.ts'

/**
 * Installing the application also adds an entry to the person's application menu, which would start the browser without
 * this program. This removes the entries of our profile.
 */
export function removeMenuEntries(profile: string, system = process.platform, home = homedir()): void {
  if (system === 'win32') return
  const data = process.env.XDG_DATA_HOME || join(home, '.local/share')
  const remove = () => {
    if (system === 'darwin') {
      // An application bundle, which names the profile in its settings.
      for (const app of globSync(join(home, 'Applications/* Apps.localized', `${PRODUCT_NAME}*.app`))) {
        const settings = readFileSync(join(app, 'Contents/Info.plist'))
        if (settings.includes(profile)) rmSync(app, { recursive: true, force: true })
      }
      return
    }
    for (const file of globSync(
      [join(data, 'applications'), join(home, '.gnome/apps')].map(dir => `${dir}/chrom*-Default.desktop`),
    )) {
      if (readFileSync(file, 'utf8').includes(profile)) rmSync(file, { force: true })
    }
  }
  // The browser writes the entry some time after the installation.
  for (const delay of [1000, 5000, 20_000]) setTimeout(remove, delay).unref()
}
