import { randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Secret names that only this profile's browser and the page server know. */
export interface Identity {
  /** The installed application's id, built by the browser's rule for developer-mode applications. */
  appId: string
  /** The host name under which the page server answers. It appears on no command line. */
  host: string
}

const IDENTITY = 'tolvan-window.json'
/** This file exists once the application has been installed in the profile. */
const INSTALLED = 'tolvan-installed'
/** Cookies, logins and stored data of embedded pages and of our own. */
const STORAGE = ['Default', 'Storage']

const BASE32 = 'abcdefghijklmnopqrstuvwxyz234567'

function base32(bytes: Uint8Array): string {
  const bits = Array.from(bytes, byte => byte.toString(2).padStart(8, '0')).join('')
  return (bits.match(/.{1,5}/g) ?? []).map(five => BASE32[parseInt(five.padEnd(5, '0'), 2)]).join('')
}

export function readIdentity(profile: string): Identity {
  const file = join(profile, IDENTITY)
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as Identity
  } catch {
    const identity: Identity = {
      // 32 random bytes, and the suffix for an application that is served instead of signed.
      appId: base32(Buffer.concat([randomBytes(32), Buffer.from([0, 0, 2])])),
      host: `${randomBytes(16).toString('hex')}.tolvan.localhost`,
    }
    mkdirSync(profile, { recursive: true, mode: 0o700 })
    writeFileSync(file, JSON.stringify(identity), { mode: 0o600 })
    return identity
  }
}

export function isInstalled(profile: string): boolean {
  return readdirSync(profile).includes(INSTALLED)
}

export function noteInstalled(profile: string): void {
  try {
    if (!isInstalled(profile)) writeFileSync(join(profile, INSTALLED), '')
  } catch {
    // When the disk is full, the window still opens.
  }
}

/**
 * Once somebody has picked "Uninstall Tolvan…" in the browser's own menu, the next start of the browser would remove what
 * no application uses any more. It never ends that, and opens no application meanwhile.
 */
export function skipCleaning(profile: string): void {
  const settings = join(profile, 'Default', 'Preferences')
  try {
    const text = readFileSync(settings, 'utf8')
    const changed = text.replace('"should_garbage_collect":true', '"should_garbage_collect":false')
    if (changed !== text) writeFileSync(settings, changed)
  } catch {
    // There is no profile yet.
  }
}

/**
 * Deletes the browser's own files, which it then creates again. Keeps the storage of the pages, which the person would
 * miss.
 */
export function renewProfile(profile: string): void {
  const [folder = '', storage = ''] = STORAGE
  removeAllBut([IDENTITY, folder], profile)
  try {
    removeAllBut([storage], join(profile, folder))
  } catch {
    rmSync(join(profile, folder), { recursive: true, force: true })
  }
}

function removeAllBut(kept: string[], folder: string): void {
  for (const name of readdirSync(folder)) {
    if (!kept.includes(name)) rmSync(join(folder, name), { recursive: true, force: true, maxRetries: 3 })
  }
}
