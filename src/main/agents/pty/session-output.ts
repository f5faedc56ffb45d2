import type { EventEmitter } from '#shared/event-emitter.ts'
import { ptyDataChannel, ptyExitChannel, type PtyExitInfo } from '#shared/events.ts'
import type { LatestOutput } from '#shared/terminals.ts'

import { NO_OUTPUT, Replay, REPLAY_CAP } from './replay.ts'
import type { Rounds } from './rounds.ts'
import type { TerminalModes } from './terminal-modes.ts'
import type { IPtySession } from './types.ts'

/** The window's event bus, which tells when the window is behind. */
export interface WindowEvents extends Pick<EventEmitter, 'emit' | 'on'> {
  /** How much of a topic still waits here because the window has not received the messages before it. */
  backlog(topic: string): number
  /** Calls back once when nothing of the topic waits any more, also when there is no window left. */
  whenDrained(topic: string, callback: () => void): void
  /** Calls back each time the page has gone, also when another one replaces it. */
  onPageGone(callback: () => void): void
}

/** One frame: the window draws at most once a frame, so sending more often only costs. */
const FLUSH_INTERVAL_MS = 16
/**
 * What a program draws at once often arrives in several pieces. If the first were sent alone, the window would draw half
 * of it, and the rest a frame later.
 */
const PIECES_MS = 2
/** Shorter text after a quiet frame is sent at once, because it may be the echo of a key. */
const ECHO_LENGTH = 32
/** Messages are short, since keystrokes for other sessions wait while the window handles one. */
const MESSAGE_CAP = 32 * 1024
/** The program is paused when this much output waits for the window. */
const PAUSE_AT = 4 * REPLAY_CAP
/** A window that does not respond for longer, say because the browser froze it, must not stop the agents' work. */
const PATIENCE_MS = 5000

/**
 * A program's question to its terminal, for whose answer it may wait: its name, its state, a mode, the cursor position,
 * a size or a colour.
 */
// oxlint-disable-next-line no-control-regex
const QUESTION = /\x1b(?:\[[<=>?]?[\d;]*(?:[cn]|\$p)|\[\?u|\[1\dt|P[$+]q|\][\d;]+;\?)/
/** Longer than any question, which may come in pieces. */
const QUESTION_LENGTH = 32

/**
 * Sends one session's output to the window: complete, in order and once. Nothing is sent while the window is behind, so
 * this side always knows what the window has received.
 */
export class SessionOutput {
  readonly #events: WindowEvents
  readonly #topic: string
  readonly #session: IPtySession
  readonly #replay: Replay
  /** Output that is not sent yet. */
  #pending = ''
  /**
   * Set when more output came than is kept for a window that does not respond. Holds how many units came after the kept
   * ones, and the terminal's modes before them.
   */
  #gap: { missed: number; modes: TerminalModes } | undefined
  /** Length of the last message, while that still waits for the window. */
  #held = 0
  #flushTimer: NodeJS.Timeout | undefined
  #waitsForWindow = false
  #patience: NodeJS.Timeout | undefined
  #ended = false
  /** How the program ended, until that is sent. */
  #exit: PtyExitInfo | undefined
  #silenced = false
  #isShown: boolean
  /**
   * When output that no pane shows is sent. Sessions with such output share the rounds, since waking up costs the window
   * more than the text does.
   */
  readonly #hiddenRounds: Rounds
  readonly #flushNow = () => {
    clearTimeout(this.#flushTimer)
    this.#flush()
  }

  constructor(
    events: WindowEvents,
    topic: string,
    session: IPtySession,
    { isShown, hiddenRounds }: { isShown: boolean; hiddenRounds: Rounds },
  ) {
    this.#isShown = isShown
    this.#hiddenRounds = hiddenRounds
    this.#events = events
    this.#topic = topic
    this.#session = session
    this.#replay = new Replay(session.size)
    session.onData(chunk => this.#take(chunk))
  }

  /** The latest output that was sent to the window. All later output will follow as events. */
  snapshot(): LatestOutput {
    this.#deliver()
    return this.#gap ? NO_OUTPUT : this.#replay.output(this.#held + this.#pending.length)
  }

  /** Whether the snapshot only contains parts of the program's screen. */
  get isPartOfScreen(): boolean {
    return this.#replay.isPartOfScreen
  }

  /** Call this after the program's terminal got another size. */
  noteResize(): void {
    this.#replay.resize(this.#session.size)
  }

  /** Whether a pane shows the session. Hidden output is sent less often, since each message costs the window time. */
  setShown(isShown: boolean): void {
    if (isShown === this.#isShown) return
    this.#isShown = isShown
    if (isShown) this.#flushNow()
  }

  /** Called when the program has ended. Sends the remaining output, then the exit event. */
  end(info: PtyExitInfo): void {
    // The connection was lost, so the program could not reset its terminal.
    if (info.exitCode === undefined && info.signal === undefined) this.#take(this.#replay.ending())
    this.#ended = true
    this.#exit = info
    this.#deliver()
  }

  /** Prints a line of our own below the output of a program that has ended. */
  addNotice(notice: string): void {
    this.#take(`${this.#replay.ending()}\x1b[1m${notice}\x1b[0m\r\n`)
    this.#flushNow()
  }

  /** Drops all further output, since another program now uses the same terminal. */
  silence(): void {
    if (this.#ended) return
    this.#silenced = true
    this.#pending = ''
    this.#release()
  }

  #take(chunk: string): void {
    if (this.#silenced) return
    this.#replay.append(chunk)
    if (this.#gap) {
      this.#gap.missed += chunk.length
      return
    }
    this.#pending += chunk
    if (this.#isShown) {
      if (!this.#flushTimer && chunk.length < ECHO_LENGTH) this.#flush()
      else this.#flushTimer ??= setTimeout(() => this.#flush(), PIECES_MS)
    } else if (this.#isUrgent(chunk)) {
      this.#flushNow()
    } else {
      this.#hiddenRounds.wait(this.#flushNow)
    }
    if (this.#waitsForWindow && this.#pending.length > PAUSE_AT) this.#hold()
  }

  #isUrgent(chunk: string): boolean {
    if (this.#pending.length >= MESSAGE_CAP) return true
    return QUESTION.test(this.#pending.slice(-chunk.length - QUESTION_LENGTH))
  }

  #flush(): void {
    this.#flushTimer = undefined
    if (this.#pending === '' || this.#waitsForWindow) return
    if (this.#isShown) this.#flushTimer = setTimeout(() => this.#flush(), FLUSH_INTERVAL_MS)
    this.#deliver()
  }

  #deliver(): void {
    while (!this.#silenced && !this.#waitsForWindow) {
      if (this.#events.backlog(this.#topic) > 0) {
        this.#waitsForWindow = true
        this.#events.whenDrained(this.#topic, () => {
          this.#waitsForWindow = false
          this.#deliver()
        })
        return
      }
      this.#held = 0
      if (this.#gap) this.#pending = this.#replay.continue(this.#pending, this.#gap.modes, this.#gap.missed)
      this.#gap = undefined
      const text = this.#pending.slice(0, MESSAGE_CAP)
      this.#pending = this.#pending.slice(MESSAGE_CAP)
      if (this.#pending.length < PAUSE_AT) this.#release()
      if (text === '') {
        if (this.#exit) this.#events.emit(ptyExitChannel, this.#exit, this.#topic)
        this.#exit = undefined
        return
      }
      this.#held = text.length
      this.#events.emit(ptyDataChannel, text, this.#topic)
    }
  }

  /** Pauses the program until the window has caught up, but not for ever. */
  #hold(): void {
    if (this.#patience) return
    this.#session.pause()
    this.#patience = setTimeout(() => {
      this.#gap = { missed: 0, modes: this.#replay.modes }
      this.#release()
    }, PATIENCE_MS)
  }

  #release(): void {
    if (!this.#patience) return
    clearTimeout(this.#patience)
    this.#patience = undefined
    this.#session.resume()
  }
}
