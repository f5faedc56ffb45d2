/** About one second, because a list that is shown for the first time must load. */
const LIST_FRAMES = 60

/**
 * Focuses the list in the sidebar after it was opened by a shortcut. The Tab key does not reach it from the code
 * editor.
 */
export function focusSidebarList(held = document.activeElement, framesLeft = LIST_FRAMES): void {
  const rows = document.querySelectorAll<HTMLElement>(
    'aside :is([role=tree], [role=list], ul) :is([tabindex="0"], li > button:not([tabindex]))',
  )
  const shown = [...rows].find(row => row.checkVisibility({ visibilityProperty: true }))
  if (shown) shown.focus()
  else if (framesLeft > 0 && [held, document.body].includes(document.activeElement))
    requestAnimationFrame(() => focusSidebarList(held, framesLeft - 1))
}

/** Moves the focus from the right sidebar to the content of the active tab. */
export function leaveSidebar(): void {
  const held = document.activeElement
  if (!(held instanceof HTMLElement) || !held.closest('aside')) return
  held.blur()
  requestAnimationFrame(() => {
    // A newly selected tab may already have taken the focus.
    if (document.activeElement !== document.body) return
    const fields = document.querySelectorAll<HTMLElement>(
      '#task-main-content :is(.xterm-helper-textarea, [role=textbox], [role=document])',
    )
    // In a diff, the last field is the side that can be edited.
    const shown = [...fields].findLast(field => field.checkVisibility({ visibilityProperty: true }))
    shown?.focus()
  })
}
