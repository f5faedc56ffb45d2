import { makeAutoObservable, observableRef } from 'mobx'

import type { ModalId } from './modals.ts'

/** A place for one open dialog, and above it for one that was opened from there. */
export class ModalStore {
  activeModalId: ModalId | null = null
  activeModalArgs: object | null = null
  /** While it is up, neither Escape nor a press outside closes the dialog. */
  closeGuardActive = false
  #above: ModalStore | undefined

  constructor() {
    makeAutoObservable(this, { activeModalArgs: observableRef, above: false }, { autoBind: true })
  }

  get isOpen(): boolean {
    return this.activeModalId !== null
  }

  /** The dialog here waits while one is open there, and keeps what was typed. */
  get above(): ModalStore {
    return (this.#above ??= new ModalStore())
  }

  /** Opens a dialog in the place of an open one. */
  setModal(id: ModalId, args: object): void {
    this.#above?.closeModal()
    this.activeModalId = id
    this.activeModalArgs = args
  }

  closeModal(): void {
    this.#above?.closeModal()
    this.closeGuardActive = false
    this.activeModalId = null
    this.activeModalArgs = null
  }
}

export const modalStore = new ModalStore()
