/** Whether a dialog lies over the element. Shortcuts are meant for the dialog then, and must not reach below it. */
export function isCovered(element: Element): boolean {
  const dialogs = [...document.querySelectorAll('[data-slot=dialog-content][data-open]')]
  // What opens later is drawn later in the page, so that only a dialog behind the element in the page is above it.
  return dialogs.some(dialog => element.compareDocumentPosition(dialog) & Node.DOCUMENT_POSITION_FOLLOWING)
}
