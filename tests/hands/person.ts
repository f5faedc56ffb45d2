import { setTimeout as sleep } from 'node:timers/promises'

import type { CDPSession, Page } from 'playwright-core'

import { createRandom } from '../support/random.ts'
import { findPlace, isInTask, type Place } from './places.ts'
import type { Notice, Sight, WindowHands } from './window-part.ts'

declare const hands: WindowHands

/** The code and the number of each key that is no letter or digit, and the text that it types. */
const KEYS: Record<string, [code: string, keyCode: number, text?: string]> = {
  Control: ['ControlLeft', 17],
  Shift: ['ShiftLeft', 16],
  Alt: ['AltLeft', 18],
  Enter: ['Enter', 13, '\r'],
  Escape: ['Escape', 27],
  ArrowDown: ['ArrowDown', 40],
  ArrowRight: ['ArrowRight', 39],
  ' ': ['Space', 32, ' '],
  ',': ['Comma', 188, ','],
  '.': ['Period', 190, '.'],
  '-': ['Minus', 189, '-'],
}
const MODIFIERS: Record<string, number> = { Alt: 1, Control: 2, Shift: 8 }
/** From here on, there are more letters than a person types. No layout has a key for them, and so all look alike. */
const FIRST_LETTER = 0x4e00

/** Letters that exist only once, so that each one tells where it went, and perhaps a space. */
export interface Word {
  step: number
  text: string
  /** Where the person expects them. The first place is where they go on. */
  meant: Place[]
  end: number
}

/** An Enter or Escape. Only the Enter after a word is meant for an agent. */
interface Press {
  step: number
  key: string
  time: number
  word?: Word
}

/** Something that people leave again, and then are where they were before. */
interface Layer {
  kind: 'dialog' | 'palette' | 'name' | 'search'
  /** Where the person types there, if anywhere. */
  field?: RegExp
}

interface ClickOptions {
  nth?: number
  isRight?: boolean
  isDouble?: boolean
}

/** Presses keys and clicks as people do, who don't wait for the window. */
export class Person {
  readonly random: () => number
  readonly steps: { action: string; time: number }[] = []
  words: Word[] = []
  presses: Press[] = []
  /** What was typed into dialogs and menus, which need real words. */
  texts: { step: number; text: string; time: number }[] = []
  /** What the window has noticed. */
  notices: Notice[] = []
  /** What they have seen meanwhile. */
  sights: Sight[] = []
  /** When the person has typed the first of all this. */
  since = Date.now()
  /** What the person has seen when they last looked, which they do between the steps. */
  sight: Sight & { focus: string } = { view: '', hasDialog: false, tasks: {}, focus: '' }
  /** Where the keyboard belongs when nothing lies above it. */
  base: Place[] = [{}]
  /** What lies above that, such as the palette above a dialog. */
  readonly layers: Layer[] = []
  /** The ids of terminals by the names of their shells. */
  readonly shells: Record<string, string> = {}
  /** The texts of files. */
  readonly files: Record<string, string> = {}
  readonly #page: Page
  readonly #browser: CDPSession
  #used = 0

  constructor(page: Page, browser: CDPSession, seed: number) {
    this.#page = page
    this.#browser = browser
    this.random = createRandom(seed)
  }

  chance(probability: number): boolean {
    return this.random() < probability
  }

  pick<T>(all: readonly T[]): T {
    return all[Math.floor(this.random() * all.length)]!
  }

  pause(from: number, to = from): Promise<void> {
    return sleep(from + this.random() * (to - from))
  }

  /** Where the person expects what they type now. */
  get place(): Place[] {
    const layer = this.layers.at(-1)
    return layer ? [layer.field ?? []].flat() : this.base
  }

  /** Opens something above the rest, and returns where the person types there. */
  goInto(kind: Layer['kind'], field?: RegExp): Place[] {
    this.layers.push({ kind, field })
    return this.place
  }

  async look(): Promise<void> {
    const { shells, files, notices, ...sight } = await this.#page.evaluate(() => hands.look())
    this.sight = sight
    this.notices.push(...notices)
    this.sights.push(...notices.flatMap(notice => notice.sight ?? []), sight)
    Object.assign(this.shells, shells)
    Object.assign(this.files, files)
  }

  async reload(): Promise<void> {
    await this.look()
    await this.#page.reload({ waitUntil: 'commit' })
    await this.#page.waitForFunction(() => 'hands' in globalThis && document.querySelector('nav [title]'), undefined, {
      polling: 20,
    })
  }

  /** Forgets what was typed until now. */
  forget(): void {
    Object.assign(this, { words: [], presses: [], texts: [], notices: [], sights: [], since: Date.now() })
  }

  /** The number of the current step. */
  get step(): number {
    return this.steps.length - 1
  }

  get task(): Partial<Sight['tasks'][string]> {
    return this.sight.tasks[this.sight.shown ?? ''] ?? {}
  }

  pickTask(): { task: string; name: string } {
    const [task, { name }] = this.pick(Object.entries(this.sight.tasks))
    return { task, name }
  }

  /** Whether the person knows where the keyboard is, and need not look. */
  get isSure(): boolean {
    return this.base.length === 1 && isInTask(this.base[0])
  }

  get isInTerminal(): boolean {
    if (this.layers.length > 0) return false
    const isThere = /^(agent|shell)/.test(findPlace(this.isSure ? this.base[0] : {}, this.sight) ?? 'agent')
    return isThere && (this.isSure || /^(terminal|nothing)/.test(this.sight.focus))
  }

  #send(type: 'keyDown' | 'keyUp', key: string, modifiers = 0): void {
    const isDigit = /^\d$/.test(key)
    const own = [isDigit ? `Digit${key}` : `Key${key.toUpperCase()}`, key.toUpperCase().charCodeAt(0), key] as const
    const isUnique = key >= String.fromCharCode(FIRST_LETTER)
    const [code, windowsVirtualKeyCode, typed] = isUnique ? (['KeyA', 65, key] as const) : (KEYS[key] ?? own)
    const text = type === 'keyUp' || modifiers & 3 ? undefined : typed
    const shifted = isDigit ? ')!@#$%^&*('[Number(key)]! : key.length === 1 ? key.toUpperCase() : key
    const event = { key: modifiers & 8 ? shifted : key, code, windowsVirtualKeyCode, modifiers, text }
    this.#browser
      .send('Input.dispatchKeyEvent', { type: text || type === 'keyUp' ? type : 'rawKeyDown', ...event })
      .catch(() => {})
  }

  /** Presses a key, such as "Control+Shift+k". */
  press(keys: string, word?: Word): void {
    const held = keys.split('+')
    const key = held.pop()!
    let modifiers = 0
    for (const name of held) this.#send('keyDown', name, (modifiers |= MODIFIERS[name]!))
    if (/Enter|Escape/.test(key)) this.presses.push({ step: this.step, key, time: Date.now(), word })
    for (const type of ['keyDown', 'keyUp'] as const) this.#send(type, key, modifiers)
    for (const name of held.toReversed()) this.#send('keyUp', name, (modifiers &= ~MODIFIERS[name]!))
  }

  /** Presses a key, and sometimes once more. */
  async pressTwice(keys: string, probability = 0.3): Promise<void> {
    this.press(keys)
    if (!this.chance(probability)) return
    await this.pause(20, 250)
    this.press(keys)
  }

  /** Runs a command of the window, whose keys need Shift in a terminal. */
  async command(key: string): Promise<void> {
    await this.look()
    this.press(this.isInTerminal ? `Control+Shift+${key}` : `Control+${key}`)
  }

  /** Types a text that a dialog or a menu needs. */
  async type(text: string): Promise<void> {
    this.texts.push({ step: this.step, text, time: Date.now() })
    for (const key of text) {
      this.press(key)
      await this.pause(35, 110)
    }
  }

  /** Types a word that exists only once, sometimes with a space in it or an Enter after it. */
  async typeWord(meant: Place[]): Promise<void> {
    const letters = Array.from({ length: this.pick([2, 3, 4, 5]) }, () =>
      String.fromCharCode(FIRST_LETTER + this.#used++),
    )
    // Where nobody types, it could press a button.
    if (!meant.includes('nowhere') && this.chance(0.25)) letters.splice(1, 0, ' ')
    const word = { step: this.step, text: letters.join(''), meant, end: Infinity }
    this.words.push(word)
    for (const letter of letters) {
      this.press(letter)
      await this.pause(35, 110)
    }
    const isForTask = this.layers.length === 0 && meant.length === 1 && isInTask(meant[0])
    if (isForTask && this.chance(0.25)) this.press('Enter', word)
    word.end = Date.now()
  }

  /** Returns false if there is no such element, or something lies above it. */
  async click(selector: string, name?: string, options: ClickOptions = {}): Promise<boolean> {
    const { nth, isRight, isDouble } = options
    const point = await this.#page.evaluate(wanted => hands.find(...wanted), [selector, name, nth] as const)
    if (point) await this.clickAt(point, { isRight, isDouble })
    return point !== undefined
  }

  async clickAt(
    point: { x: number; y: number },
    { isRight = false, isDouble = false }: ClickOptions = {},
  ): Promise<void> {
    const send = (type: 'mouseMoved' | 'mousePressed' | 'mouseReleased', clickCount = 0) => {
      const button = clickCount === 0 ? 'none' : isRight ? 'right' : 'left'
      const buttons = type === 'mousePressed' ? (isRight ? 2 : 1) : 0
      this.#browser.send('Input.dispatchMouseEvent', { type, ...point, button, buttons, clickCount }).catch(() => {})
    }
    send('mouseMoved')
    for (const count of isDouble ? [1, 2] : [1]) {
      await this.pause(count === 1 ? 5 : 60, count === 1 ? 60 : 180)
      send('mousePressed', count)
      await this.pause(5, 30)
      send('mouseReleased', count)
    }
  }
}
