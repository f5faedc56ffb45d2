import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

import { DEEP_LINK_SCHEME, PRODUCT_NAME } from '#shared/product.ts'

const run = promisify(execFile)

/** The names of the desktop entries on Linux: of an installed program, and of one that runs from a checkout. */
export const INSTALLED_ENTRY = 'tolvan-installed.desktop'
export const CHECKOUT_ENTRY = 'tolvan.desktop'

/**
 * Quotes one argument for the command line of a desktop entry. Some desktops can't read quotes, so they are added only
 * where needed.
 */
function quote(text: string): string {
  const quoted = /^[\w@%+=:,./-]+$/.test(text) ? text : `"${text.replace(/[\\"`$]/g, '\\$&')}"`
  return quoted.replaceAll('%', '%%')
}

/** The text of a Linux desktop entry that gets `tolvan://` links. */
export function desktopEntry(command: string[], more: string[]): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${PRODUCT_NAME}`,
    `Exec=${command.map(quote).join(' ')} %u`,
    'Terminal=false',
    ...more,
    `MimeType=x-scheme-handler/${DEEP_LINK_SCHEME};`,
    '',
  ].join('\n')
}

/** The commands that register a program for `tolvan://` links on Windows. */
export function linkKeys(command: string[]): [string, ...string[]][] {
  const key = `HKCU\\Software\\Classes\\${DEEP_LINK_SCHEME}`
  const line = [...command.map(part => `"${part}"`), '"%1"'].join(' ')
  return [
    ['reg', 'add', key, '/ve', '/d', `URL:${PRODUCT_NAME}`, '/f'],
    ['reg', 'add', key, '/v', 'URL Protocol', '/d', '', '/f'],
    ['reg', 'add', `${key}\\shell\\open\\command`, '/ve', '/d', line, '/f'],
  ]
}

/**
 * Registers a program that runs from a checkout for `tolvan://` links, if none is installed. Returns "unsupported" where
 * a program cannot do that by itself.
 */
export async function registerUrlScheme(command: string[]): Promise<'registered' | 'unsupported'> {
  if (process.platform === 'linux') {
    const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications')
    const file = join(folder, CHECKOUT_ENTRY)
    const entry = desktopEntry(command, ['NoDisplay=true'])
    // The entry of an installed program keeps the links if only the program's folder was removed.
    const leftOver = join(folder, INSTALLED_ENTRY)
    const isCurrent = (await readFile(file, 'utf8').catch(() => '')) === entry
    if (isCurrent && !existsSync(leftOver)) return 'registered'
    await mkdir(folder, { recursive: true })
    await writeFile(file, entry)
    try {
      await run('xdg-mime', ['default', CHECKOUT_ENTRY, `x-scheme-handler/${DEEP_LINK_SCHEME}`])
      await rm(leftOver, { force: true })
    } catch (error) {
      // Without this, the next start would take the unfinished registration for a complete one.
      await rm(file)
      throw error
    }
    return 'registered'
  }
  if (process.platform === 'win32') {
    for (const [program, ...args] of linkKeys(command)) await run(program, args)
    return 'registered'
  }
  // On macOS only an application bundle can register a scheme, and this program has none.
  return 'unsupported'
}
