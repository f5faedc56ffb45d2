/**
 * Whether a shortcut may do something with the element. A dialog keeps it from all that lies below, and while the dialog
 * fades out also from the dialog itself: keys pressed twice must not do anything twice.
 */
export function isInReach(element: Element): boolean {
  if (element.closest('[data-slot=dialog-content][data-closed]')) return false
  const dialogs = [...document.querySelectorAll('[data-slot=dialog-content]')]
  // What opens later is drawn later in the page, so that only a dialog behind the element in the page is above it.
  return !dialogs.some(dialog => element.compareDocumentPosition(dialog) & Node.DOCUMENT_POSITION_FOLLOWING)
}
