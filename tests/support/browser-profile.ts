import { createHash } from 'node:crypto'
import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { makeOnce } from '../../scripts/make-once.ts'
import { createShell } from '../../src/shell/index.ts'

/** The profile contains the window's manifest, so it can only be used while that stays the same. */
const manifest = createHash('sha256').update(readFileSync(join(import.meta.dirname, '../../src/shell/page-server.ts')))
const cache = join(
  import.meta.dirname,
  `../../node_modules/.cache/tolvan-browser-profile-${manifest.digest('hex').slice(0, 8)}`,
)

/**
 * Copies a browser profile in which the window is installed into a user-data folder. The browser needs seconds for the
 * installation, which a person does only once, but every test would.
 */
export async function prepareBrowserProfile(userData: string, rendererRoot: string): Promise<void> {
  await makeOnce(cache, async folder => {
    const made = mkdtempSync(join(tmpdir(), 'tolvan-profile-'))
    const shell = createShell()
    await shell.openWindow({ userData: made, rendererRoot, headless: true, drivable: false })
    await shell.close()
    cpSync(join(made, 'browser'), folder, { recursive: true, filter: path => !/Singleton|Cache/.test(path) })
    rmSync(made, { recursive: true, force: true })
  })
  const profile = join(userData, 'browser')
  if (!existsSync(profile)) cpSync(cache, profile, { recursive: true })
}
