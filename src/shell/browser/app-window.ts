import { setTimeout as sleep } from 'node:timers/promises'

import type { Protocol } from 'devtools-protocol'

import { PRODUCT_NAME } from '#shared/product.ts'

import { browserFlags } from './flags.ts'
import { removeMenuEntries } from './menu-entries.ts'
import { edit, hasFocus, readFilePath, zoom, type EditCommand, type ZoomChange } from './page-actions.ts'
import { startBrowser, type BrowserExit, type BrowserPipe, type Session } from './pipe.ts'
import { isInstalled, noteInstalled, renewProfile, type Identity } from './profile.ts'

const SIZE = { width: 1400, height: 900 }
const PERMISSIONS: Protocol.Browser.PermissionType[] = [
  'notifications',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  // For embedded pages, whose wishes come to our page first.
  'audioCapture',
  'videoCapture',
  'geolocation',
]
/** How long a browser that lost its program takes to end, on a busy machine. */
const CLOSING_MS = 60_000
/** How a browser ends that finds another one on its profile: it has handed over to it, or could not. */
const GIVES_UP = [0, 21]
const MIN_SIZE = { width: 700, height: 500 }
/** The first start installs the application in the browser; later ones take a second. */
const OPEN_MS = 60_000
/** The page only sends what it has, but agents may keep the machine busy. Nobody waits longer for one that hangs. */
const LEAVE_MS = 3000
/** A browser that crashes twice within this time will crash a third time. */
const CRASH_AGAIN_MS = 30_000

interface WindowOptions {
  browser: string
  profile: string
  identity: Identity
  port: number
  headless: boolean
  drivable: boolean
  /** The script that runs in our page before its own. */
  script: (origin: string) => string
  /** An address that the page wants to open outside of itself. */
  onOutsideAddress: (url: string) => void
  onClosed: () => void
}

interface OpenPage {
  session: Session
  targetId: string
  loaded: Promise<void>
}

const nextLoad = (session: Session) => new Promise<void>(resolve => session.on('Page.loadEventFired', () => resolve()))

/**
 * What waits for us before it runs. A window that an embedded page opens begins as something "other", and would hold
 * that page up for ten seconds.
 */
const AT_THEIR_START = [...['other', 'browser', 'tab'].map(type => ({ type, exclude: true })), {}]

/** The browser no longer knows the window that was installed in its profile. */
class DamagedProfile extends Error {}

/** The one window, shown by a browser that this process started and controls. */
export class AppWindow {
  /** The window is an installed application, which may hold embedded browser views. */
  isolated = true
  readonly #options: WindowOptions
  /** Ids of pages that ours opened: they belong into the person's own browser, not into a window of this one. */
  readonly #outsidePages = new Set<string>()
  /** The browser that runs or starts: what a window opens in. */
  #browser: Promise<BrowserPipe> | undefined
  /** The same browser from its first moment on, so that it can be ended while it still starts. */
  #pipe: BrowserPipe | undefined
  #page: OpenPage | undefined
  #opening = false
  #closing = false
  #lastCrash = -Infinity
  #onPage: ((page: OpenPage) => void) | undefined

  constructor(options: WindowOptions) {
    this.#options = options
  }

  get origin(): string {
    const { appId, host } = this.#options.identity
    return this.isolated ? `isolated-app://${appId}` : `http://${host}`
  }

  /** Ahead of `open`, which tells what keeps the browser from starting. */
  startBrowser(): void {
    this.#start([]).catch(() => {})
  }

  /** Opens the window, or opens it again after it was closed. */
  async open(): Promise<void> {
    this.#opening = true
    const page = await this.#openPage().finally(() => (this.#opening = false))
    await this.#show(page)
  }

  async #openPage(): Promise<OpenPage> {
    for (let attempt = 1; this.isolated; attempt++) {
      try {
        return await this.#openIsolated()
      } catch (error) {
        if (error instanceof DamagedProfile) {
          await this.#end()
          renewProfile(this.#options.profile)
          continue
        }
        const isGone = String(error).includes('the browser is gone')
        if (this.#closing || !(isGone || /IWAs are not enabled|PWA\.|did not answer/.test(String(error)))) throw error
        // One that crashed or was ended need not do so again. One that is too new, or whose owner forbids installed
        // applications, shows the page in a plain window.
        this.isolated = isGone && attempt === 1
        await this.#end()
      }
    }
    return this.#openPlain()
  }

  async #openIsolated(): Promise<OpenPage> {
    const { identity, profile } = this.#options
    const pipe = await (this.#browser ?? this.#start([]))
    const manifestId = this.origin
    const attached = this.#nextPage()
    const launch = () => pipe.browser.send('PWA.launch', { manifestId })
    const launched = launch().catch(async () => {
      // To install it again there would never end.
      if (isInstalled(profile)) throw new DamagedProfile()
      await pipe.browser.send('PWA.install', { manifestId, installUrlOrBundleUrl: `http://${identity.host}/` })
      removeMenuEntries(profile)
      await launch()
    })
    launched.then(
      () => noteInstalled(profile),
      () => {},
    )
    // The page may be there, and even drawn, long before the browser says so.
    return Promise.race([attached, launched.then(() => attached), pipe.browser.gone])
  }

  async #openPlain(): Promise<OpenPage> {
    // On macOS a browser outlives its last window, and would keep another one from this profile.
    await this.#end()
    const attached = this.#nextPage()
    const title = `data:text/html,<title>${PRODUCT_NAME}</title>`
    const pipe = await this.#start([`--app=${title}`, `--window-size=${SIZE.width},${SIZE.height}`])
    const page = await Promise.race([attached, pipe.browser.gone])
    const loaded = nextLoad(page.session)
    await page.session.send('Page.navigate', { url: `${this.origin}/` })
    return { ...page, loaded }
  }

  /** Gives the window its size, and waits until its page has been drawn. */
  async #show({ session, loaded }: OpenPage): Promise<void> {
    // Nothing is drawn in a window that nobody sees.
    const drawn = 'new Promise(done => { requestAnimationFrame(() => setTimeout(done)); setTimeout(done, 1000) })'
    try {
      await this.#place()
      await Promise.race([loaded, session.gone])
      await session.send('Runtime.evaluate', { expression: drawn, awaitPromise: true })
    } catch {
      // The window is there in another size, or closed again by now, which is told in its own way.
    }
  }

  #start(flags: string[]): Promise<BrowserPipe> {
    const all = browserFlags(this.#options).filter(flag => flags.length === 0 || flag !== '--no-startup-window')
    const browser = this.#connect([...all, ...flags])
    this.#browser = browser
    void browser.then(
      async pipe => this.#browserEnded(pipe, await pipe.exited),
      () => {
        // Whoever opens the window tries again.
        if (this.#browser === browser) this.#browser = undefined
      },
    )
    return browser
  }

  /** After a sudden end the last browser may still be closing, and a new one gives up in its favour. */
  async #connect(flags: string[]): Promise<BrowserPipe> {
    const { browser } = this.#options
    for (const end = performance.now() + CLOSING_MS; !this.#closing; await sleep(200)) {
      const pipe = startBrowser(browser, flags)
      this.#pipe = pipe
      try {
        await this.#prepare(pipe)
        return pipe
      } catch (error) {
        await pipe.close()
        const { code } = await pipe.exited
        if ((code !== null && !GIVES_UP.includes(code)) || performance.now() > end) {
          throw new Error(`${browser} ended at its start (status ${code}). Start it by itself to see why.`, {
            cause: error,
          })
        }
      }
    }
    throw new Error('The window is closed')
  }

  /** Asks for all at once: the browser answers in order, and each answer waited for would cost the person time. */
  async #prepare(pipe: BrowserPipe): Promise<void> {
    const { browser } = pipe
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      this.#attach(pipe.session(sessionId), targetInfo).catch(() => {
        // The target went away meanwhile.
      })
    })
    browser.on('Target.targetInfoChanged', ({ targetInfo }) => this.#leadOutside(targetInfo))
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      this.#outsidePages.delete(targetId)
      if (targetId !== this.#page?.targetId) return
      this.#page = undefined
      this.#options.onClosed()
    })
    browser.on('Target.targetCrashed', ({ targetId }) => {
      if (targetId === this.#page?.targetId) void this.reload(false).catch(() => {})
    })
    const answered = browser.send('Target.setDiscoverTargets', { discover: true })
    // Answered only when the browser has read its settings, and needed only by a page that runs.
    browser.send('Browser.grantPermissions', { origin: this.origin, permissions: PERMISSIONS }).catch(() => {})
    await Promise.all([
      answered,
      browser.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: AT_THEIR_START,
      }),
    ])
  }

  #nextPage(): Promise<OpenPage> {
    const page = new Promise<OpenPage>((resolve, reject) => {
      this.#onPage = resolve
      setTimeout(() => reject(new Error('The browser did not answer with a window')), OPEN_MS).unref()
    })
    // Nobody waits for it when the step before fails.
    page.catch(() => {})
    return page
  }

  async #attach(session: Session, target: { targetId: string; type: string; url: string }): Promise<void> {
    const firstUrl = this.isolated ? this.origin : 'data:text/html,<title>'
    if (target.type !== 'tab' && target.url.startsWith(firstUrl)) await this.#preparePage(session, target.targetId)
    else if (target.type === 'page') {
      this.#outsidePages.add(target.targetId)
      this.#leadOutside(target)
    }
    await session.send('Runtime.runIfWaitingForDebugger')
  }

  async #preparePage(session: Session, targetId: string): Promise<void> {
    const loaded = nextLoad(session)
    // Answers first: only then does the new document know of the script.
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: this.#options.script(this.origin) }),
    ])
    this.#page = { session, targetId, loaded }
    this.#onPage?.(this.#page)
  }

  /** Does nothing until the page has an address, and then closes it here. */
  #leadOutside({ targetId, url }: { targetId: string; url: string }): void {
    if (!/^https?:/i.test(url) || !this.#outsidePages.delete(targetId)) return
    this.#pipe?.browser.send('Target.closeTarget', { targetId }).catch(() => {})
    this.#options.onOutsideAddress(url)
  }

  async #place(): Promise<void> {
    await this.#setBounds({ windowState: 'normal' })
    await this.#setBounds(SIZE)
  }

  async #setBounds(bounds: {
    width?: number
    height?: number
    windowState?: 'normal' | 'minimized' | 'maximized' | 'fullscreen'
  }): Promise<void> {
    if (!this.#pipe || !this.#page) return
    const { windowId } = await this.#pipe.browser.send('Browser.getWindowForTarget', { targetId: this.#page.targetId })
    await this.#pipe.browser.send('Browser.setWindowBounds', { windowId, bounds })
  }

  async #state(): Promise<string> {
    if (!this.#pipe || !this.#page) return 'closed'
    const { bounds } = await this.#pipe.browser.send('Browser.getWindowForTarget', { targetId: this.#page.targetId })
    return bounds.windowState ?? 'normal'
  }

  /** The browser has no smallest size for its windows, so a smaller one is set back. */
  async keepMinimum(width: number, height: number): Promise<void> {
    if (width >= MIN_SIZE.width && height >= MIN_SIZE.height) return
    if ((await this.#state()) !== 'normal') return
    await this.#setBounds({ width: Math.max(width, MIN_SIZE.width), height: Math.max(height, MIN_SIZE.height) })
  }

  async focus(): Promise<void> {
    if ((await this.#state()) === 'minimized') await this.#setBounds({ windowState: 'normal' })
    await this.#page?.session.send('Page.bringToFront')
  }

  async isFocused(): Promise<boolean> {
    return this.#page !== undefined && hasFocus(this.#page.session)
  }

  async minimise(): Promise<void> {
    await this.#setBounds({ windowState: 'minimized' })
  }

  async toggleFullScreen(): Promise<void> {
    await this.#setBounds({ windowState: (await this.#state()) === 'fullscreen' ? 'normal' : 'fullscreen' })
  }

  async reload(ignoreCache: boolean): Promise<void> {
    await this.#page?.session.send('Page.reload', { ignoreCache })
  }

  async openDevTools(): Promise<void> {
    if (this.#page) await this.#pipe?.browser.send('Target.openDevTools', { targetId: this.#page.targetId })
  }

  async edit(command: EditCommand): Promise<void> {
    if (this.#page) await edit(this.#page.session, command)
  }

  async zoom(change: ZoomChange): Promise<void> {
    if (this.#page) await zoom(this.#page.session, change)
  }

  async pathOfFile(id: number): Promise<string> {
    return this.#page ? readFilePath(this.#page.session, id) : ''
  }

  /** Ends the browser. */
  async close(): Promise<void> {
    this.#closing = true
    await this.#letPageLeave()
    await this.#end()
  }

  /** A browser that is told to end does not tell its pages, which may have something to store. */
  async #letPageLeave(): Promise<void> {
    const expression = `dispatchEvent(new Event('pagehide')), tolvan.invoke('shell.left')`
    const left = this.#page?.session.send('Runtime.evaluate', { expression, awaitPromise: true }).catch(() => {})
    await Promise.race([left, sleep(LEAVE_MS, undefined, { ref: false })])
  }

  async #end(): Promise<void> {
    const pipe = this.#pipe
    this.#forgetBrowser()
    await pipe?.close()
  }

  #forgetBrowser(): void {
    this.#browser = undefined
    this.#pipe = undefined
    this.#page = undefined
  }

  #browserEnded(pipe: BrowserPipe, exit: BrowserExit): void {
    if (this.#pipe !== pipe) return
    const hadWindow = this.#page !== undefined
    this.#forgetBrowser()
    // While a window opens, whoever opens it sees to this.
    if (this.#closing || this.#opening || !hadWindow) return
    // Ended by a person or the system: the program ends with it. Crashed: the agents go on and the window comes back.
    const crashed = exit.signal !== null && !['SIGKILL', 'SIGTERM', 'SIGINT', 'SIGHUP'].includes(exit.signal)
    const again = performance.now() - this.#lastCrash < CRASH_AGAIN_MS
    this.#lastCrash = performance.now()
    if (crashed && !again) this.open().catch(() => this.#options.onClosed())
    else this.#options.onClosed()
  }
}
