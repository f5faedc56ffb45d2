import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/**
 * Installing the application also puts an entry into the person's menu that would start the browser
 * without this program. Takes away those that name our profile.
 */
export function removeMenuEntries(profile: string): void {
  if (process.platform !== 'linux') return
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications')
  const remove = () => {
    try {
      for (const name of readdirSync(folder)) {
        if (!/^chrom.*-Default\.desktop$/.test(name)) continue
        const file = join(folder, name)
        if (readFileSync(file, 'utf8').includes(profile)) rmSync(file, { force: true })
      }
    } catch {
      // No such folder: nothing to take away.
    }
  }
  // The browser writes the entry some time after the installation is done.
  for (const delay of [1000, 5000, 20_000]) setTimeout(remove, delay).unref()
}
