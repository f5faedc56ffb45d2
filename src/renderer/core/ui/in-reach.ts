/**
 * Whether a shortcut may act on the element. It may not when a dialog covers the element, or when the element is in a
 * dialog that is fading out, because pressing a key twice must not do anything twice.
 */
export function isInReach(element: Element): boolean {
  if (element.closest('[data-slot=dialog-content][data-closed]')) return false
  const dialogs = [...document.querySelectorAll('[data-slot=dialog-content]')]
  // Dialogs that open later come later in the document, so only a dialog after the element covers it.
  return !dialogs.some(dialog => element.compareDocumentPosition(dialog) & Node.DOCUMENT_POSITION_FOLLOWING)
}
