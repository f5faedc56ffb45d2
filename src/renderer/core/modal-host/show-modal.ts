import { compareStructural, runInAction } from 'mobx'
import { createContext, useCallback, useContext, useEffect } from 'react'

import { modalStore, type ModalArgs, type ModalId } from '../modals/index.ts'

/** Where the dialog around a component is open. */
export const ModalStoreContext = createContext(modalStore)

/** What the open dialog was asked for with. */
let asked: object | undefined

/** Opens a dialog in the place of an open one, whose callbacks are not called. */
export function showModal<K extends ModalId>(id: K, args: ModalArgs<K>): void {
  // A shortcut pressed again in the dialog that it opened must not throw away what was typed there.
  if (modalStore.activeModalId === id && compareStructural(args, asked)) return
  asked = args
  open(modalStore, id, args)
}

/** Opens a dialog from an open one, which comes back with what was typed there, however the new one ends. */
export function showModalAbove<K extends ModalId>(id: K, args: ModalArgs<K>): void {
  let place = modalStore
  while (place.isOpen) place = place.above
  open(place, id, args)
}

function open<K extends ModalId>(place: typeof modalStore, id: K, args: ModalArgs<K>): void {
  const { onSuccess, onClose } = args
  /** Before a callback runs, so that it may open the next dialog. One that took this one's place meanwhile stays. */
  const close = () => {
    if (place.activeModalArgs === props) place.closeModal()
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
  place.setModal(id, props)
}

export function useShowModal<K extends ModalId>(id: K): (args: ModalArgs<K>) => void {
  return useCallback(args => showModal(id, args), [id])
}

/** For a dialog: while `active`, neither Escape nor a press outside closes it. */
export function useCloseGuard(active: boolean): void {
  const place = useContext(ModalStoreContext)
  useEffect(() => {
    if (!active) return undefined
    const set = (value: boolean) => runInAction(() => void (place.closeGuardActive = value))
    set(true)
    return () => set(false)
  }, [active, place])
}
