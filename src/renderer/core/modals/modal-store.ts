import { makeAutoObservable, observableRef } from 'mobx'

import { EarlyKeys } from '../early-keys/index.ts'
import type { ModalId } from './modals.ts'

/** Holds one open dialog, and in `above` the dialog that was opened from it. */
export class ModalStore {
  activeModalId: ModalId | null = null
  activeModalArgs: object | null = null
  /** While true, neither Escape nor a click outside closes the dialog. */
  closeGuardActive = false
  /**
   * What is pressed while the dialog does not take keys: until it has loaded, and once it is about to lead on. Undefined
   * otherwise.
   */
  early: EarlyKeys | undefined
  #above: ModalStore | undefined

  constructor() {
    makeAutoObservable(
      this,
      { activeModalArgs: observableRef, above: false, top: false, early: observableRef },
      { autoBind: true },
    )
  }

  get isOpen(): boolean {
    return this.activeModalId !== null
  }

  /** The arguments of the dialog that is on top, or null if none is open. */
  get topArgs(): object | null {
    return this.isOpen ? (this.above.topArgs ?? this.activeModalArgs) : null
  }

  /** The store for a dialog on top of this one. Meanwhile the dialog here waits and keeps its typed text. */
  get above(): ModalStore {
    return (this.#above ??= new ModalStore())
  }

  /** The store of the dialog that the person sees. */
  get top(): ModalStore {
    return this.#above?.isOpen ? this.#above.top : this
  }

  /** Opens a dialog. It replaces the one that is open here. */
  setModal(id: ModalId, args: object): void {
    this.#above?.closeModal()
    this.activeModalId = id
    this.activeModalArgs = args
    this.keepKeys()
  }

  /** From now on, `early` keeps what the person presses. */
  keepKeys(): void {
    this.early = new EarlyKeys()
  }

  takeKeys(): EarlyKeys | undefined {
    const { early } = this
    this.early = undefined
    return early
  }

  closeModal(): void {
    this.#above?.closeModal()
    this.closeGuardActive = false
    this.activeModalId = null
    this.activeModalArgs = null
    this.early = undefined
  }
}

export const modalStore = new ModalStore()
