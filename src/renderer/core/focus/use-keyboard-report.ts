import { useEffect, useEffectEvent, type RefObject } from 'react'

/** They give the focus back when they close. */
const POPUPS = '[role=dialog], [role=alertdialog], [role=menu]'

/**
 * Reports whether the person is typing in a part of the page. That only ends when an element outside gets the focus.
 * `isTypedIn` can leave out elements of the part.
 */
export function useKeyboardReport(
  place: RefObject<HTMLElement | null>,
  onReport: (hasKeyboard: boolean) => void,
  isTypedIn = (_element: Element) => true,
): void {
  const report = useEffectEvent((element: Element | null) => {
    if (element?.closest(POPUPS)) return
    onReport(element !== null && place.current?.contains(element) === true && isTypedIn(element))
  })
  const stop = useEffectEvent(() => onReport(false))
  useEffect(() => {
    const follow = ({ target }: FocusEvent) => report(target as Element)
    report(document.activeElement)
    document.addEventListener('focusin', follow)
    return () => {
      document.removeEventListener('focusin', follow)
      stop()
    }
  }, [])
}
