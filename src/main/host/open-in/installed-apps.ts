import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { promisify } from 'node:util'

import { OPEN_IN_APPS, type OpenInAppDefinition, type OpenInAppId, type OpenInPlatform } from '#shared/open-in-apps.ts'

import { log } from '../../core/log/index.ts'
import { findWindowsProgram } from '../exec/index.ts'
import { buildExternalToolEnv } from '../shell-env/index.ts'

const run = promisify(execFile)

async function succeeds(command: string, args: string[], needsOutput = false): Promise<boolean> {
  try {
    const { stdout } = await run(command, args, { env: buildExternalToolEnv() })
    return !needsOutput || stdout.trim() !== ''
  } catch {
    return false
  }
}

async function isInstalled(app: OpenInAppDefinition): Promise<boolean> {
  const entry = app.platforms[process.platform as OpenInPlatform]
  if (app.alwaysAvailable || !entry) return app.alwaysAvailable === true
  for (const id of entry.bundleIds ?? []) {
    if (await succeeds('mdfind', [`kMDItemCFBundleIdentifier == '${id}'`], true)) return true
  }
  for (const name of entry.appNames ?? [])
    if (await succeeds('osascript', ['-e', `id of application "${name}"`])) return true
  for (const command of entry.checkCommands ?? []) {
    const found =
      process.platform === 'win32'
        ? findWindowsProgram({ command, cwd: '', env: process.env, fileExists: existsSync }) !== undefined
        : succeeds('/bin/sh', ['-c', 'command -v "$0"', command])
    if (await found) return true
  }
  return false
}

/** Which outside programs this machine has. One check at a time: there are many, and nobody waits for them. */
export async function checkInstalledApps(): Promise<Record<OpenInAppId, boolean>> {
  const installed: Partial<Record<OpenInAppId, boolean>> = {}
  for (const app of OPEN_IN_APPS) {
    installed[app.id] = await isInstalled(app).catch((error: unknown) => {
      log.error(`Error checking installed app ${app.id}:`, error)
      return false
    })
  }
  return installed as Record<OpenInAppId, boolean>
}
