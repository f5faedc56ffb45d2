import { compareStructural, runInAction } from 'mobx'
import { createContext, useCallback, useContext, useEffect } from 'react'
import { flushSync } from 'react-dom'

import type { EarlyKeys } from '../early-keys/index.ts'
import { askForFocus, EMBEDDED, handOn, releaseFocus, TYPED_IN, typeText } from '../focus/index.ts'
import { modalRegistry, modalStore, type ModalArgs, type ModalId } from '../modals/index.ts'

/** The store of the dialog around a component. */
export const ModalStoreContext = createContext(modalStore)

/** The arguments with which each open dialog was requested, by the props that it got. */
const asked = new WeakMap<object, object>()

/**
 * Opens a dialog. If another one is open, it usually waits below and comes back with its typed text when the new one
 * closes. If the same dialog is already open, for example because of its shortcut, it is brought back instead.
 */
export function showModal<K extends ModalId>(id: K, args: ModalArgs<K>): void {
  if (!modalRegistry[id]) throw new Error(`There is no dialog "${id}"`)
  let place = modalStore
  while (place.activeModalArgs) {
    const { comesBack = true } = modalRegistry[place.activeModalId!] ?? {}
    // What leads on from such a dialog may take a moment, and then another one is meant.
    const isStaying = comesBack || place.early === undefined
    if (isStaying && place.activeModalId === id && compareStructural(args, asked.get(place.activeModalArgs))) {
      place.above.closeModal()
      return
    }
    if (!comesBack) break
    place = place.above
  }
  open(place, id, args)
}

function open<K extends ModalId>(place: typeof modalStore, id: K, args: ModalArgs<K>): void {
  const { onSuccess, onClose } = args
  /**
   * Called before the callbacks, so that they can open the next dialog. Does not close a dialog that has replaced this
   * one.
   */
  const close = () => {
    if (place.activeModalArgs === props) place.closeModal()
  }
  const props = {
    ...args,
    onSuccess: (result: Parameters<NonNullable<typeof onSuccess>>[0]) => {
      const early = place.activeModalArgs === props ? place.takeKeys() : undefined
      close()
      onSuccess?.(result)
      if (early && !early.isEmpty) goOn(early)
    },
    onClose: () => {
      close()
      onClose?.()
    },
  }
  asked.set(props, args)
  place.setModal(id, props)
  // That is another process, and would get all keys until the dialog has the keyboard.
  if (document.activeElement?.matches(EMBEDDED)) releaseFocus()
}

/** Presses what the person has pressed since they were done with a dialog, wherever that has led. */
function goOn(early: EarlyKeys): void {
  // Returns the focus from the dialog.
  flushSync(() => {})
  if (document.activeElement?.matches(TYPED_IN)) askForFocus('task')
  void handOn(early, typeText)
}

export function useShowModal<K extends ModalId>(id: K): (args: ModalArgs<K>) => void {
  return useCallback(args => showModal(id, args), [id])
}

/** While `active` is true, neither Escape nor a click outside closes the dialog. */
export function useCloseGuard(active: boolean): void {
  const place = useContext(ModalStoreContext)
  useEffect(() => {
    if (!active) return undefined
    const set = (value: boolean) => runInAction(() => void (place.closeGuardActive = value))
    set(true)
    return () => set(false)
  }, [active, place])
}
