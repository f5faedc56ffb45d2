import { globSync, readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/**
 * Installing the application also adds an entry to the person's application menu, which would start the browser without
 * this program. This removes the entries of our profile.
 */
export function removeMenuEntries(profile: string): void {
  if (process.platform !== 'linux') return
  const data = process.env.XDG_DATA_HOME || join(homedir(), '.local/share')
  const remove = () => {
    for (const file of globSync(
      [join(data, 'applications'), join(homedir(), '.gnome/apps')].map(dir => `${dir}/chrom*-Default.desktop`),
    )) {
      if (readFileSync(file, 'utf8').includes(profile)) rmSync(file, { force: true })
    }
  }
  // The browser writes the entry some time after the installation.
  for (const delay of [1000, 5000, 20_000]) setTimeout(remove, delay).unref()
}
