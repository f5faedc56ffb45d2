/** Whether an open dialog shuts the element off, so that shortcuts meant for the dialog must not reach it. */
export function isCovered(element: Element): boolean {
  return element.closest('[data-base-ui-inert]') !== null
}
