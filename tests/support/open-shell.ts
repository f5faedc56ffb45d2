import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { build } from 'vite'

import { createShell, type Shell } from '../../src/shell/index.ts'
import { prepareBrowserProfile } from './browser-profile.ts'
import { driveWindow, type DrivenWindow } from './drive-window.ts'

export interface OpenShell extends DrivenWindow {
  shell: Shell
  userData: string
}

interface OpenShellOptions {
  userData?: string
  /** If false, the page has no icon. It then cannot be installed as an application, and opens in a plain window. */
  installable?: boolean
  /** Starts as a new person does: the browser installs the page, which takes seconds. */
  isNew?: boolean
  /** The system on which the shell believes to run. */
  system?: NodeJS.Platform
}

/** Opens the desktop layer alone, with a small page for trying what it adds to the window. */
export async function openShell({
  userData = mkdtempSync(join(tmpdir(), 'tolvan-shell-')),
  installable = true,
  isNew = false,
  system,
}: OpenShellOptions = {}): Promise<OpenShell> {
  const rendererRoot = join(userData, 'page')
  await build({
    root: join(import.meta.dirname, 'shell-page'),
    configFile: join(import.meta.dirname, '../../vite.config.ts'),
    logLevel: 'error',
    publicDir: installable ? join(import.meta.dirname, '../../src/renderer/public') : false,
    build: { outDir: rendererRoot, emptyOutDir: true },
  })
  if (installable && !isNew) await prepareBrowserProfile(userData, rendererRoot)
  const shell = createShell(system)
  await shell.openWindow({ userData, rendererRoot, headless: true, drivable: true })
  const driven = await driveWindow(userData)
  await driven.page.waitForFunction(() => 'createGuestView' in globalThis)
  return {
    ...driven,
    shell,
    userData,
    close: async () => {
      await driven.close()
      await shell.close()
    },
  }
}

export function removeFolder(path: string): void {
  rmSync(path, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
}
