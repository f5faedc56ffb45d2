import { makeAutoObservable, observableRef } from 'mobx'

import type { ModalId } from './modals.ts'

/** The one dialog that may be open. */
class ModalStore {
  activeModalId: ModalId | null = null
  activeModalArgs: object | null = null
  /** While it is up, neither Escape nor a press outside closes the dialog. */
  closeGuardActive = false

  constructor() {
    makeAutoObservable(this, { activeModalArgs: observableRef }, { autoBind: true })
  }

  get isOpen(): boolean {
    return this.activeModalId !== null
  }

  /** Opens a dialog in the place of an open one. */
  setModal(id: ModalId, args: object): void {
    this.activeModalId = id
    this.activeModalArgs = args
  }

  closeModal(): void {
    this.closeGuardActive = false
    this.activeModalId = null
    this.activeModalArgs = null
  }
}

export const modalStore = new ModalStore()
