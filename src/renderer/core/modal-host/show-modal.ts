import { runInAction } from 'mobx'
import { useCallback, useEffect } from 'react'

import { modalStore, type ModalArgs, type ModalId } from '../modals/index.ts'

/** The dialog is closed before a callback of its opener runs, so that the callback may open the next one. */
function wrapArgs<K extends ModalId>({ onSuccess, onClose, ...args }: ModalArgs<K>): object {
  return {
    ...args,
    onSuccess: (result: Parameters<NonNullable<typeof onSuccess>>[0]) => {
      modalStore.closeModal()
      onSuccess?.(result)
    },
    onClose: () => {
      modalStore.closeModal()
      onClose?.()
    },
  }
}

/** Opens a dialog in the place of an open one, whose callbacks are not called. */
export function showModal<K extends ModalId>(id: K, args: ModalArgs<K>): void {
  modalStore.setModal(id, wrapArgs(args))
}

export function useShowModal<K extends ModalId>(id: K): (args: ModalArgs<K>) => void {
  return useCallback(args => showModal(id, args), [id])
}

/** For a dialog: while `active`, neither Escape nor a press outside closes it. */
export function useCloseGuard(active: boolean): void {
  useEffect(() => {
    if (!active) return undefined
    const set = (value: boolean) => runInAction(() => void (modalStore.closeGuardActive = value))
    set(true)
    return () => set(false)
  }, [active])
}
