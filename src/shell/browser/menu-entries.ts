import { globSync, readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/**
 * Installing the application also puts an entry into the person's menu that would start the browser
 * without this program. Takes away those that name our profile.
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
  // The browser writes the entry some time after the installation is done.
  for (const delay of [1000, 5000, 20_000]) setTimeout(remove, delay).unref()
}
