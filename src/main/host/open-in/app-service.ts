import { errorMessage } from '#shared/error-message.ts'
import { appPasteChannel, appRedoChannel, appUndoChannel } from '#shared/events.ts'
import { getAppById, getResolvedLabel, isValidOpenInAppId, type OpenInPlatform } from '#shared/open-in-apps.ts'

import { db, first } from '../../core/db/index.ts'
import { events } from '../../core/events/index.ts'
import { runningProgram } from '../../core/installation/index.ts'
import { shell } from '../../core/shell/index.ts'
import { listFontFamilies } from './fonts.ts'
import { openLocally, revealLocally } from './open-local.ts'
import { openOnHost } from './open-remote.ts'

const FONT_CACHE_TTL_MS = 300_000

export interface OpenInRequest {
  path: string
  app: string
  isRemote?: boolean
  sshConnectionId?: string
}

interface FontList {
  fonts: string[]
  cached: boolean
  error?: string
}

/** What the window does outside of itself: other programs, the clipboard, the file manager. */
export class AppService {
  #removers: (() => void)[] = []
  #fonts: { families: string[]; at: number } | undefined

  initialize(): void {
    const edit = (command: 'undo' | 'redo' | 'paste') => () => shell.edit(command)
    this.#removers = [
      events.on(appUndoChannel, edit('undo')),
      events.on(appRedoChannel, edit('redo')),
      events.on(appPasteChannel, edit('paste')),
    ]
  }

  dispose(): void {
    for (const remove of this.#removers.splice(0)) remove()
  }

  getCachedAppVersion(): string {
    return runningProgram.version
  }

  async listInstalledFonts(refresh = false): Promise<FontList> {
    const at = Date.now()
    const stored = this.#fonts
    if (!refresh && stored && at - stored.at < FONT_CACHE_TTL_MS) return { fonts: stored.families, cached: true }
    try {
      const families = await listFontFamilies()
      this.#fonts = { families, at }
      return { fonts: families, cached: false }
    } catch (error) {
      return { fonts: stored?.families ?? [], cached: stored !== undefined, error: errorMessage(error) }
    }
  }

  async openExternal(url: unknown): Promise<void> {
    if (typeof url !== 'string' || url === '') throw new Error('Invalid URL')
    const protocol = URL.parse(url)?.protocol
    if (!protocol) throw new Error('Invalid URL format')
    if (protocol !== 'http:' && protocol !== 'https:') {
      throw new Error(`Protocol "${protocol}" is not allowed. Only http and https URLs are permitted.`)
    }
    await shell.openExternal(url)
  }

  async clipboardWriteText(text: unknown): Promise<void> {
    if (typeof text !== 'string') throw new Error('Invalid clipboard text')
    await shell.writeClipboard(text)
  }

  async revealInFinder(path: unknown): Promise<void> {
    if (typeof path !== 'string' || path === '') throw new Error('Invalid path')
    await revealLocally(path)
  }

  async openIn({ path, app: id, isRemote = false, sshConnectionId }: OpenInRequest): Promise<void> {
    if (typeof path !== 'string' || path === '' || !id) throw new Error('Invalid arguments')
    const app = isValidOpenInAppId(id) ? getAppById(id) : undefined
    if (!app) throw new Error('Invalid app ID')
    if (!app.platforms[process.platform as OpenInPlatform] && !app.alwaysAvailable) {
      throw new Error(`${getResolvedLabel(app, process.platform)} is not available on this platform.`)
    }
    const openUrl = (url: string) => shell.openProgramUrl(url)
    if (!isRemote) return openLocally(app, path, openUrl)
    // Without its host, the path would open a folder of this machine that happens to have the same name.
    if (!sshConnectionId) throw new Error('Invalid arguments')
    const host = first(db.selectFrom('ssh_connections').selectAll().where('id', '=', sshConnectionId))
    if (!host) throw new Error('SSH connection not found')
    return openOnHost(app, path, host, openUrl)
  }

  openSelectDirectoryDialog(texts: { title: string; message: string }): Promise<string | null> {
    return shell.pickFolder(texts)
  }
}

export const appService = new AppService()
