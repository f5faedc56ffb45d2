import { compareStructural, runInAction } from 'mobx'
import { createContext, useCallback, useContext, useEffect } from 'react'

import { modalRegistry, modalStore, type ModalArgs, type ModalId } from '../modals/index.ts'

/** Where the dialog around a component is open. */
export const ModalStoreContext = createContext(modalStore)

/** What each open dialog was asked for with, by what it got. */
const asked = new WeakMap<object, object>()

/**
 * Opens a dialog. One that is open mostly waits below it, and comes back with what was typed there, however the new one
 * ends. Whoever asks for a dialog that is open already, as by its shortcut, is led back to that.
 */
export function showModal<K extends ModalId>(id: K, args: ModalArgs<K>): void {
  let place = modalStore
  while (place.activeModalArgs) {
    if (place.activeModalId === id && compareStructural(args, asked.get(place.activeModalArgs))) {
      place.above.closeModal()
      return
    }
    if (modalRegistry[place.activeModalId!]?.comesBack === false) break
    place = place.above
  }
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
  asked.set(props, args)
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
