import { execFile } from 'node:child_process'
import { copyFile, mkdir, readFile, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join as joinPath, posix, win32 } from 'node:path'
import { promisify } from 'node:util'

import { DEEP_LINK_SCHEME, PRODUCT_NAME } from '#shared/product.ts'

import { CHECKOUT_ENTRY, desktopEntry, INSTALLED_ENTRY, linkKeys } from './url-scheme.ts'

const run = promisify(execFile)

/** The starters are the same for all versions, so that menus and links need not change with an update. */
const SHELL_STARTER = `#!/bin/sh
folder=$(dirname "$(readlink -f "$0")")
exec "$folder/versions/$(cat "$folder/current")/start" "$@"
`
const WINDOWS_STARTER = String.raw`$version = (Get-Content -LiteralPath "$PSScriptRoot\current").Trim()
& "$PSScriptRoot\versions\$version\start.ps1" @args
exit $LASTEXITCODE
`

/** The command that starts the program that is installed in this folder. */
export function starterCommand(system: NodeJS.Platform, folder: string): [string, ...string[]] {
  if (system !== 'win32') return [posix.join(folder, 'tolvan')]
  const options = ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-WindowStyle', 'Hidden', '-File']
  // Only this console can hide. Windows 11 otherwise opens a terminal, and all agents would end with that.
  return ['conhost.exe', 'powershell.exe', ...options, win32.join(folder, 'tolvan.ps1')]
}

/** Quotes a text for PowerShell. */
const literal = (text: string) => `'${text.replaceAll("'", "''")}'`
const joinWords = (words: string[]) => words.map(word => (word.includes(' ') ? `"${word}"` : word)).join(' ')

/** The command with which the running program starts the installed one anew. */
export function restartCommand(system: NodeJS.Platform, folder: string, args: string[]): [string, ...string[]] {
  const [program, ...options] = starterCommand(system, folder)
  if (system !== 'win32') return [program, ...options, ...args]
  // PowerShell needs a console. The one of this process ends with it, and a detached process would have none.
  const line = literal(joinWords([...options, ...args]))
  const start = `Start-Process ${literal(program)} -WindowStyle Hidden -ArgumentList ${line}`
  return ['powershell.exe', '-NoProfile', '-Command', start]
}

export interface ProgramEntry {
  /** The texts by their paths. */
  files: Record<string, string>
  /** Where the picture of the same name is copied to. */
  icon: string
  /** These make the system aware of the files. */
  commands: [string, ...string[]][]
}

/** What makes an installed program appear in the system's menu, and get the `tolvan://` links. */
export function programEntry(
  system: NodeJS.Platform,
  folder: string,
  personsHome: string,
  env: NodeJS.ProcessEnv = {},
): ProgramEntry {
  const command = starterCommand(system, folder)
  if (system === 'win32') {
    const { join } = win32
    const menu = join(env.APPDATA ?? join(personsHome, 'AppData/Roaming'), 'Microsoft/Windows/Start Menu/Programs')
    const [program, ...args] = command
    const shortcut = [
      `$link = (New-Object -ComObject WScript.Shell).CreateShortcut(${literal(join(menu, `${PRODUCT_NAME}.lnk`))})`,
      `$link.TargetPath = ${literal(program)}`,
      `$link.Arguments = ${literal(joinWords(args))}`,
      `$link.IconLocation = ${literal(join(folder, 'icon.ico'))}`,
      // Minimised, since the window of the starter itself is of no use.
      '$link.WindowStyle = 7',
      '$link.Save()',
    ]
    return {
      files: { [join(folder, 'tolvan.ps1')]: WINDOWS_STARTER },
      icon: join(folder, 'icon.ico'),
      commands: [...linkKeys(command), ['powershell.exe', '-NoProfile', '-Command', shortcut.join('; ')]],
    }
  }

  const { join } = posix
  const starter = { [join(folder, 'tolvan')]: SHELL_STARTER }
  const icon = join(folder, 'icon.png')
  if (system === 'darwin') {
    const app = join(personsHome, 'Applications', `${PRODUCT_NAME}.app`)
    const settings = join(app, 'Contents/Info.plist')
    const script = join(folder, 'tolvan.applescript')
    const quoted = `quoted form of "${command[0].replace(/["\\]/g, '\\$&')}"`
    const schemes = [{ CFBundleURLName: PRODUCT_NAME, CFBundleURLSchemes: [DEEP_LINK_SCHEME] }]
    const launchServices = '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework'
    const text = [
      'on run',
      `  do shell script ${quoted} & " >/dev/null 2>&1 &"`,
      'end run',
      'on open location address',
      `  do shell script ${quoted} & " " & quoted form of address & " >/dev/null 2>&1 &"`,
      'end open location',
      '',
    ]
    return {
      files: { ...starter, [script]: text.join('\n') },
      icon,
      commands: [
        ['mkdir', '-p', dirname(app)],
        ['osacompile', '-o', app, script],
        ['plutil', '-replace', 'CFBundleIdentifier', '-string', 'tolvan.installed', settings],
        ['plutil', '-replace', 'CFBundleURLTypes', '-json', JSON.stringify(schemes), settings],
        // It ends at once, so it needs no place in the Dock.
        ['plutil', '-replace', 'LSUIElement', '-bool', 'true', settings],
        // The system would prefer the picture in there to ours.
        ['rm', '-f', join(app, 'Contents/Resources/Assets.car')],
        // Older systems do not write the key, and only a key that is there can be removed.
        ['plutil', '-replace', 'CFBundleIconName', '-string', 'applet', settings],
        ['plutil', '-remove', 'CFBundleIconName', settings],
        ['sips', '-s', 'format', 'icns', icon, '--out', join(app, 'Contents/Resources/applet.icns')],
        // The changes above have broken the signature that the system asks for.
        ['codesign', '--force', '--sign', '-', app],
        [join(launchServices, 'Support/lsregister'), '-f', app],
      ],
    }
  }
  const data = env.XDG_DATA_HOME || join(personsHome, '.local/share')
  return {
    files: {
      ...starter,
      [join(data, 'applications', INSTALLED_ENTRY)]: desktopEntry(command, [`Icon=${icon}`, 'Categories=Development;']),
    },
    icon,
    commands: [
      ['xdg-mime', 'default', INSTALLED_ENTRY, `x-scheme-handler/${DEEP_LINK_SCHEME}`],
      // So that a checkout registers itself again when this program has been removed.
      ['rm', '-f', join(data, 'applications', CHECKOUT_ENTRY)],
    ],
  }
}

/**
 * Registers the program that is installed in a folder. `pictures` is the folder with its icons. Without `anew`, the
 * system is told only if something has changed.
 */
export async function registerProgram(folder: string, pictures: string, { anew = false } = {}): Promise<void> {
  const { files, icon, commands } = programEntry(process.platform, folder, homedir(), process.env)
  let hasChanged = anew
  for (const [path, text] of Object.entries(files)) {
    if ((await readFile(path, 'utf8').catch(() => undefined)) === text) continue
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, text, { mode: 0o755 })
    hasChanged = true
  }
  if (!hasChanged) return
  await copyFile(joinPath(pictures, basename(icon)), icon)
  for (const [program, ...args] of commands) await run(program, args)
}
