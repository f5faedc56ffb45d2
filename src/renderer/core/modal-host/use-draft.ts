import { compareStructural } from 'mobx'
import { useRef, useState } from 'react'

import { dialogDrafts, type Draft } from './drafts.ts'

/**
 * What is typed in a dialog. If the dialog is closed by mistake, such as by a click beside it, or the window is loaded
 * again, the next one with the same name starts with it. Call `discard` if the person cancels the dialog, and
 * `discardDuring` with the request that uses the draft.
 *
 * `secrets` names the fields in which people type tokens or passwords. They are kept only until the window closes.
 */
export function useDraft<T extends object>(name: string, initial: T, secrets: readonly (keyof T & string)[] = []) {
  const [draft, setDraft] = useState(() => dialogDrafts.apply(name, initial))
  /** What was changed here since `discard`. Another dialog with the same name may have been opened meanwhile. */
  const later = useRef<Draft>(undefined)
  const change = (changes: Partial<T>) => {
    const typed = { ...draft, ...changes }
    setDraft(typed)
    later.current = { name, initial, typed, secrets }
    dialogDrafts.keep(later.current)
  }
  const discard = () => {
    dialogDrafts.forget(name)
    later.current = undefined
  }
  /**
   * Discards the draft while a request stores it. So whoever closes the dialog meanwhile and opens it again does not create
   * the same twice. With `staysShown`, they go on from the draft instead, because it changes something, or can be
   * created only once. If the request fails, the draft comes back, unless something else was typed since.
   */
  const discardDuring = async <R>(request: Promise<R>, { staysShown = false } = {}): Promise<R> => {
    const kept = dialogDrafts.get(name)
    later.current = undefined
    const end = kept && !staysShown ? dialogDrafts.send(kept) : undefined
    try {
      const result = await request
      end?.(true)
      if (kept) dialogDrafts.forget(name, kept)
      return result
    } catch (error) {
      end?.(false)
      throw error
    }
  }
  /**
   * Call this after `discardDuring` has succeeded. Returns whether the person has changed the draft since. The changes are
   * then kept for the dialog that changes what was stored, with its name and initial values.
   */
  const isChangedSince = (nextName: string, stored: T): boolean => {
    const { current: kept } = later
    if (kept) dialogDrafts.forget(name, kept)
    if (!kept || compareStructural(kept.typed, stored)) return false
    if (!dialogDrafts.get(nextName)) dialogDrafts.keep({ ...kept, name: nextName, initial: stored })
    return true
  }
  return { draft, change, discard, discardDuring, isChangedSince }
}
