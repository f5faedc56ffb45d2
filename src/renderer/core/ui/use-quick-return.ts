import { useRef } from 'react'

import { getHolder, offerAgain, releaseFocus } from '../focus/index.ts'
import { modalStore } from '../modals/index.ts'

interface ChangeDetails {
  isCanceled: boolean
  trigger: Element | undefined
}

/** Where the focus was before the menu that has opened this dialog. */
let beforeMenu: { element: Element; dialog: object | null } | undefined

/** Returns what has the keyboard, or for a dialog that a menu has opened what had the focus before the menu. */
export function findOpener(): Element {
  // Where the dialog had to load, the menu is gone by now.
  if (beforeMenu?.dialog === modalStore.topArgs) return beforeMenu.element
  return getHolder()
}

/**
 * Returns the focus from a menu at once: to its trigger, or for a context menu to where it was before. By default it comes
 * back when the menu has faded out, and keys before that would be lost.
 */
export function useQuickReturn<Details extends ChangeDetails>(
  onOpenChange: ((isOpen: boolean, details: Details) => void) | undefined,
  to: 'trigger' | 'before',
) {
  const opener = useRef<Element>(undefined)
  return (isOpen: boolean, details: Details) => {
    onOpenChange?.(isOpen, details)
    if (details.isCanceled) return
    if (isOpen) {
      opener.current = (to === 'trigger' && details.trigger) || getHolder()
      // The menu takes the focus a frame later. An Escape before that is for the menu, and not for an agent.
      if (to === 'before') releaseFocus()
      return
    }
    // What the person had asked for before may have loaded meanwhile.
    requestAnimationFrame(offerAgain)
    // A menu that has just opened has no focus yet.
    const holder = document.activeElement ?? document.body
    const menu = holder === document.body ? holder : holder.closest('[role=menu]')
    const { current: element } = opener
    if (!menu || !(element instanceof HTMLElement)) return
    // Until the dialog has the focus, no key may reach an agent below it.
    if (modalStore.isOpen && !element.closest('[role=dialog]')) beforeMenu = { element, dialog: modalStore.topArgs }
    else {
      element.focus({ preventScroll: true })
      // While a task loads, nothing has had it. What is typed now is for the task, and not for the menu.
      if (document.activeElement === holder) releaseFocus()
    }
  }
}
