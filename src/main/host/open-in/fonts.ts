import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

import { powershellArgs } from '#shared/powershell.ts'

import { buildExternalToolEnv } from '../shell-env/index.ts'

const run = promisify(execFile)
const MEBIBYTE = 1024 * 1024

const WINDOWS_SCRIPT = `
(Get-Item 'HKLM:\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\\Fonts').Property |
  Where-Object { $_ -notlike 'PS*' } |
  ForEach-Object { $_ -replace '\\s*\\(.*\\)$', '' }`

async function output(command: string, args: string[], timeout = 30_000, maxBuffer = 8 * MEBIBYTE): Promise<string> {
  const { stdout } = await run(command, args, { env: buildExternalToolEnv(), timeout, maxBuffer })
  return stdout
}

/** The families of `system_profiler`'s report. */
export function parseMacFonts(json: string): string[] {
  const report = JSON.parse(json) as { SPFontsDataType?: { typefaces?: { family?: string }[] }[] }
  return (report.SPFontsDataType ?? []).flatMap(({ typefaces = [] }) => typefaces.map(({ family = '' }) => family))
}

async function listFonts(platform: NodeJS.Platform): Promise<string[]> {
  switch (platform) {
    case 'darwin':
      return parseMacFonts(await output('system_profiler', ['SPFontsDataType', '-json'], 60_000, 24 * MEBIBYTE))
    case 'linux':
      return (await output('fc-list', [':', 'family'])).split(/[\n,]/)
    case 'win32':
      return (await output('powershell.exe', powershellArgs(WINDOWS_SCRIPT))).split('\n')
    default:
      return []
  }
}

/** The font families that the person can choose from, by name. */
export async function listFontFamilies(platform = process.platform): Promise<string[]> {
  const names = (await listFonts(platform)).map(name => name.trim()).filter(name => name !== '')
  return [...new Set(names)].toSorted((a, b) => a.localeCompare(b))
}
