import { compareStructural, runInAction } from 'mobx'
import { useCallback, useEffect } from 'react'

import { modalStore, type ModalArgs, type ModalId } from '../modals/index.ts'

/** What the open dialog was asked for with. */
let asked: object | undefined

/** Opens a dialog in the place of an open one, whose callbacks are not called. */
export function showModal<K extends ModalId>(id: K, args: ModalArgs<K>): void {
  // A shortcut pressed again in the dialog that it opened must not throw away what was typed there.
  if (modalStore.activeModalId === id && compareStructural(args, asked)) return
  asked = args
  const { onSuccess, onClose } = args
  /** Before a callback runs, so that it may open the next dialog. One that took this one's place meanwhile stays. */
  const close = () => {
    if (modalStore.activeModalArgs === props) modalStore.closeModal()
  }
  const props = {
    ...args,
    onSuccess: (result: Parameters<NonNullable<typeof onSuccess>>[0]) => {
      close()
      onSuccess?.(result)
    },
    onClose: () => {
      close()
      onClose?.()
    },
  }
  modalStore.setModal(id, props)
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
