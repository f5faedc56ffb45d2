import { statSync } from 'node:fs'

import type { OpenInAppDefinition, OpenInPlatform } from '#shared/open-in-apps.ts'
import { getResolvedLabel } from '#shared/open-in-apps.ts'

import { quoteShellArg } from '../ssh/index.ts'
import { firstThatWorks, startProgram } from './run-program.ts'

/** Passes the folder's path to cmd.exe in a variable, since no quoting would be safe there. */
const PATH_VARIABLE = 'TOLVAN_OPEN_PATH'

/** Puts the folder into a command line, as one word whatever characters its name contains. */
export function fillCommand(template: string, path: string, platform: NodeJS.Platform): string {
  const word = platform === 'win32' ? `"%${PATH_VARIABLE}%"` : quoteShellArg(path)
  return template.replace('{{path}}', () => word)
}

export async function openLocally(
  app: OpenInAppDefinition,
  path: string,
  openUrl: (url: string) => Promise<void>,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  // No program starts in a missing folder, and each would be reported as not installed.
  if (!statSync(path, { throwIfNoEntry: false })?.isDirectory()) throw new Error(`There is no folder ${path}`)
  const entry = app.platforms[platform as OpenInPlatform]
  if (entry?.openUrls) {
    const urls = entry.openUrls.map(template => template.replace('{{path_url}}', () => encodeURIComponent(path)))
    await firstThatWorks(
      urls.map(url => () => openUrl(url)),
      '',
    ).catch(() => {
      const label = getResolvedLabel(app, platform)
      throw new Error(`${label} is not installed or its URI scheme is not registered on this platform.`)
    })
    return
  }
  const name = getResolvedLabel(app, platform)
  // Run one by one: in a joined line the second program would open when the person closes the first.
  const lines = (entry?.openCommands ?? []).map(template => fillCommand(template, path, platform))
  await firstThatWorks(
    lines.map(
      line => () =>
        platform === 'win32'
          ? startProgram('cmd.exe', ['/d', '/s', '/c', `"${line}"`], {
              cwd: path,
              env: { [PATH_VARIABLE]: path },
              name,
            })
          : startProgram('/bin/sh', ['-c', line], { cwd: path, name }),
    ),
    'Unsupported platform or app',
  )
}
