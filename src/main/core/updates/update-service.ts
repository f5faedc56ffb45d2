/*
 * Runs the updates of an installed program as a small state machine around one shared state
 * object. A timer or a caller asks the feed, the offer found is remembered, and a download checks
 * and unpacks it into a new version folder that becomes the current one. A restart follows only
 * after the person has agreed. Steps change the state before they announce it, so events and
 * `getState` agree. `initialize` must come first: without it, checks return null, and downloads
 * and installs throw.
 */
import { execFile } from 'node:child_process'
import { rm } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { promisify } from 'node:util'

import {
  updateAvailableChannel,
  updateCheckingChannel,
  updateDownloadedChannel,
  updateDownloadingChannel,
  updateErrorChannel,
  updateInstallingChannel,
  updateNotAvailableChannel,
  updateProgressChannel,
} from '#shared/events.ts'
import { UPDATE_CHANNEL } from '#shared/product.ts'
import type { UpdateInfo, UpdateState } from '#shared/updates.ts'

import { RELEASES_REPOSITORY, TOLVAN_RELEASES_URL } from '../env/index.ts'
import { events } from '../events/index.ts'
import { downloadFile, httpRequest, serviceAddress } from '../http/index.ts'
import { ownInstallation, runningProgram, type Installation, type PackagedProgram } from '../installation/index.ts'
import { log } from '../log/index.ts'
import { shell } from '../shell/index.ts'
import { readFeed, sha512OfFile, type Offer } from './feed.ts'
import { formatUpdaterError } from './messages.ts'

/**
 * Arguments go to the program as a list, without a shell, and an exit code other than 0 rejects.
 */
const run = promisify(execFile)

const STARTUP_DELAY_MS = 30_000
/**
 * Counted from the end of a check, whether it succeeded or not.
 */
const CHECK_INTERVAL_MS = 3_600_000
/** How long the program may take to quit before the person can try again. */
const INSTALL_RESTART_GUARD_TIMEOUT_MS = 120_000
/** The window shows what happens before it closes. */
const INSTALL_DELAY_MS = 250
/** The browser opens the page first. */
const QUIT_DELAY_MS = 500
/** More events would only keep the window busy. */
const PROGRESS_INTERVAL_MS = 100

/** How the program ends. */
export interface ProgramEnd {
  /** Asks the person if something would be lost. */
  mayRestart: () => Promise<boolean>
  /**
   * Called only after `mayRestart` has resolved to true. If it throws, the state goes back to
   * "downloaded".
   */
  restart: () => void
  /** Asks the person first, as `mayRestart` does. */
  quit: () => void
}

/** Finds newer versions of an installed program, and installs them when the person wants it. */
export class UpdateService {
  /**
   * `home` is the folder of the running version. It differs from the installation's current one
   * once another version has been switched to.
   */
  readonly #program: PackagedProgram & { home?: string }
  readonly #installation: Installation | undefined
  /**
   * Changed in place; callers of `getState` get a shallow copy.
   */
  readonly #state: UpdateState
  #end: ProgramEnd | undefined
  /**
   * Becomes true in `initialize`, and only with an installation, a home folder and a feed.
   */
  #isActive = false
  /**
   * The check in flight, shared by everyone who asks before it ends.
   */
  #check: Promise<UpdateInfo | null> | undefined
  /**
   * A check that finds nothing clears this, while a failed check or download leaves it, so that
   * the download can be tried again.
   */
  #offer: Offer | undefined
  /**
   * Covers more than the status "installing": it is already set while the person is being asked.
   */
  #isInstallRequested = false
  #checkTimer: NodeJS.Timeout | undefined
  #guardTimer: NodeJS.Timeout | undefined

  constructor(program: PackagedProgram & { home?: string }, installation: Installation | undefined) {
    this.#program = program
    this.#installation = installation
    const updatesItself = installation !== undefined && program.updates !== undefined
    this.#state = { status: 'idle', updatesItself, currentVersion: program.version }
  }

  initialize(end: ProgramEnd): void {
    if (this.#end) return
    this.#end = end
    const { home } = this.#program
    if (!this.#installation || !home) return
    // Comes before the test for a feed, so that old versions also go from an installation that
    // doesn't update itself. Nothing waits for it, and a failure is only logged.
    void this.#installation.removeOthers(home).catch((error: unknown) => log.warn('Old versions remain:', error))
    if (!this.#state.updatesItself) return
    this.#isActive = true
    log.info('AutoUpdateService initialized', { version: this.#program.version, channel: UPDATE_CHANNEL })
    this.#scheduleNextCheck(STARTUP_DELAY_MS)
  }

  dispose(): void {
    clearTimeout(this.#checkTimer)
    clearTimeout(this.#guardTimer)
  }

  getState(): UpdateState {
    return { ...this.#state }
  }

  #scheduleNextCheck(delay: number): void {
    // At most one check is ever scheduled: a check asked for by hand replaces the waiting timer
    // when it ends.
    clearTimeout(this.#checkTimer)
    this.#state.nextCheck = Date.now() + delay
    // A failure is logged by the check itself.
    this.#checkTimer = setTimeout(() => void this.checkForUpdates().catch(() => {}), delay)
  }

  /** Returns what the feed says about a newer version, or null. */
  checkForUpdates(): Promise<UpdateInfo | null> {
    if (!this.#isActive) return Promise.resolve(null)
    // Two calls in a row get the same promise and cause one request. The field is emptied after a
    // failure too, or every later call would get the old rejection.
    this.#check ??= this.#askFeed().finally(() => {
      this.#check = undefined
      this.#scheduleNextCheck(CHECK_INTERVAL_MS)
    })
    return this.#check
  }

  async #askFeed(): Promise<UpdateInfo | null> {
    const { updates, version: currentVersion } = this.#program
    // A check must not disturb an update that is on its way. The window may have been reloaded, so it is told again.
    if (!updates || this.#isUnderWay()) {
      // With the status "downloaded", for example, the window hears "downloaded" once more and the
      // feed isn't asked.
      this.#announce()
      return this.#offer?.info ?? null
    }
    log.info('Checking for updates...', { channel: UPDATE_CHANNEL, currentVersion })
    Object.assign(this.#state, { status: 'checking', lastCheck: Date.now(), error: undefined })
    this.#announce()
    try {
      const offer = await readFeed(updates, currentVersion)
      this.#offer = offer
      if (offer) {
        const { info } = offer
        Object.assign(this.#state, { status: 'available', availableVersion: info.version, updateInfo: info })
        this.#announce()
      } else {
        // `#announce` has no event for "idle", so this one is sent here.
        this.#state.status = 'idle'
        events.emit(updateNotAvailableChannel)
      }
      return offer?.info ?? null
    } catch (error) {
      this.#fail('Auto-updater error:', error)
      // The window has been told already; the rejection is for the caller.
      throw error
    }
  }

  /**
   * "available" and "error" are missing here on purpose of the flow: in both, a new check may
   * still replace the offer.
   */
  #isUnderWay(): boolean {
    return ['downloading', 'downloaded', 'installing'].includes(this.#state.status)
  }

  /** Sends the event that belongs to the current status. */
  #announce(): void {
    // Progress is tested before plain "downloading", so a window that was reloaded halfway gets
    // the numbers at once.
    const { status, availableVersion: version = '', updateInfo, downloadProgress, error } = this.#state
    if (status === 'checking') events.emit(updateCheckingChannel)
    else if (status === 'available' && updateInfo) events.emit(updateAvailableChannel, { version, updateInfo })
    else if (status === 'downloading' && downloadProgress) events.emit(updateProgressChannel, downloadProgress)
    else if (status === 'downloading') events.emit(updateDownloadingChannel, { version })
    else if (status === 'downloaded') events.emit(updateDownloadedChannel, { version })
    else if (status === 'installing') events.emit(updateInstallingChannel)
    else if (status === 'error' && error) events.emit(updateErrorChannel, { message: error })
  }

  #fail(what: string, error: unknown): void {
    const message = formatUpdaterError(error)
    log.error(what, message)
    // `formatUpdaterError` never returns an empty text, which `#announce` would pass over.
    Object.assign(this.#state, { status: 'error', error: message })
    this.#announce()
  }

  async downloadUpdate(): Promise<void> {
    const installation = this.#installation
    if (!this.#isActive || !installation) throw new Error('Update service is not active')
    // After a failure, the person can try again without a new check.
    if (this.#state.status === 'error' && this.#offer) this.#state.status = 'available'
    if (this.#state.status !== 'available') {
      throw new Error(`Cannot download: status is "${this.#state.status}", not "available"`)
    }
    if (!this.#offer) throw new Error('No version information available for download')
    const { archive, info } = this.#offer
    // Set before the first `await`, so that a second call meanwhile fails the status test above.
    // Old progress is cleared, or the first event would show the numbers of the failed attempt.
    Object.assign(this.#state, { status: 'downloading', downloadProgress: undefined, error: undefined })
    this.#announce()
    try {
      const home = await installation.addVersion(info.version, async folder => {
        // Beside the folder and not in it, so that the archive doesn't become part of the version.
        const file = `${folder}.tar.gz`
        try {
          await downloadFile(archive.url, file, { size: archive.size, onProgress: this.#progressOf(archive.size) })
          // The size alone would let a changed byte through. This must come before `tar` reads the
          // file.
          if ((await sha512OfFile(file)) !== archive.sha512) throw new Error('The download is damaged')
          // Relative paths, since some programs of this name take "C:" for the name of another machine.
          const names = ['-xzof', basename(file), '-C', basename(folder)]
          // The names are relative to the parent folder, hence `cwd`. Stripping one level turns
          // "top/program.json" into "program.json".
          await run('tar', [...names, '--strip-components=1'], { cwd: dirname(folder) })
        } finally {
          // Also runs after a failure. `force` keeps a file that was never created from replacing
          // the first error with its own.
          await rm(file, { force: true })
        }
      })
      // At once, since nothing may run any more when the program ends, as in a power cut. If the person has installed
      // another version meanwhile, that one stays.
      if (installation.current === this.#program.home) await installation.switchTo(home)
    } catch (error) {
      this.#fail('Update download failed:', error)
      throw error
    }
    Object.assign(this.#state, { status: 'downloaded', rollbackVersion: this.#state.currentVersion })
    this.#announce()
  }

  #progressOf(total: number): (transferred: number) => void {
    const begin = performance.now()
    // Lets the first report through, whenever it comes.
    let last = -Infinity
    return transferred => {
      const now = performance.now()
      // The last report passes even within the interval, so that the window reaches 100 percent.
      if (now - last < PROGRESS_INTERVAL_MS && transferred < total) return
      last = now
      // An average since the beginning: 5,000,000 bytes after 2,000 ms give 2,500,000 a second.
      // The lower limit of a millisecond prevents a division by zero.
      const bytesPerSecond = Math.round(transferred / Math.max((now - begin) / 1000, 0.001))
      this.#state.downloadProgress = { bytesPerSecond, percent: (transferred / total) * 100, transferred, total }
      this.#announce()
    }
  }

  /** Resolves when the restart begins, or when the person has refused it. */
  async quitAndInstall(): Promise<void> {
    if (!this.#isActive || !this.#end) throw new Error('Update service is not active')
    if (this.#isInstallRequested) {
      log.info('quitAndInstall ignored: install already requested')
      return
    }
    const { status, currentVersion: fromVersion, availableVersion: toVersion } = this.#state
    if (status !== 'downloaded') throw new Error(`Cannot install update: status is "${status}", expected "downloaded"`)
    // Must precede the question, or a second click would ask the person twice.
    this.#isInstallRequested = true
    const { mayRestart, restart } = this.#end
    try {
      if (!(await mayRestart())) {
        this.#isInstallRequested = false
        // The status is still "downloaded"; repeating it tells the window that no restart follows.
        this.#announce()
        return
      }
    } catch (error) {
      this.#isInstallRequested = false
      throw error
    }
    this.#state.status = 'installing'
    this.#announce()
    log.info('Installing update', { fromVersion, toVersion })
    this.#guardTimer = setTimeout(
      () => this.#rollBack('quitAndInstall timed out before app quit; allowing retry'),
      INSTALL_RESTART_GUARD_TIMEOUT_MS,
    )
    // The method has returned by the time this runs, so an error can't reach its caller and is
    // turned into a rollback.
    setTimeout(() => {
      try {
        restart()
      } catch (error) {
        this.#rollBack(`quitAndInstall threw: ${formatUpdaterError(error)}`)
      }
    }, INSTALL_DELAY_MS)
  }

  /**
   * Withdraws only the request to restart. The new version stays on the disk and can be installed
   * again without a download. The guard is cleared so that it can't interrupt that next attempt.
   */
  #rollBack(reason: string): void {
    clearTimeout(this.#guardTimer)
    this.#isInstallRequested = false
    this.#state.status = 'downloaded'
    this.#announce()
    log.error(reason)
  }

  /** For people who install the newest version themselves. */
  async openLatest(): Promise<void> {
    if (!TOLVAN_RELEASES_URL) throw new Error('This build names no page with its versions')
    await shell.openExternal(TOLVAN_RELEASES_URL)
    setTimeout(() => this.#end?.quit(), QUIT_DELAY_MS)
  }

  async fetchReleaseNotes(): Promise<string | null> {
    const { updateInfo, availableVersion } = this.#state
    if (!updateInfo) return null
    const { releaseNotes } = updateInfo
    // Both forms become one list, from which empty and missing notes drop out: "Faster", "" and
    // "Safer" give two paragraphs.
    const texts = typeof releaseNotes === 'string' ? [releaseNotes] : (releaseNotes ?? []).map(({ note }) => note)
    let notes = texts.filter(Boolean).join('\n\n')
    if (notes === '') {
      if (!RELEASES_REPOSITORY) return null
      const api = serviceAddress('TOLVAN_GITHUB_API_URL', 'https://api.github.com')
      try {
        const response = await httpRequest(`${api}/repos/${RELEASES_REPOSITORY}/releases/tags/v${availableVersion}`)
        if (!response.ok) return null
        // A release without a text gives this sentence, whereas null means that the notes couldn't
        // be fetched.
        notes = ((await response.json()) as { body?: string | null }).body || 'No release notes available'
      } catch (error) {
        log.error('Failed to fetch release notes:', error)
        return null
      }
    }
    this.#state.releaseNotes = notes
    return notes
  }
}

export const updateService = new UpdateService(runningProgram, ownInstallation())
