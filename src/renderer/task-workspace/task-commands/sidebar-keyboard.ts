/** About a second: a list that is shown for the first time has to be read. */
const LIST_FRAMES = 60

/** Whoever asks for a list by a key goes on in it: the editor keeps the Tab key for itself. */
export function focusSidebarList(held = document.activeElement, framesLeft = LIST_FRAMES): void {
  const rows = document.querySelectorAll<HTMLElement>(
    'aside :is([role=tree], [role=list], ul) :is([tabindex="0"], li > button:not([tabindex]))',
  )
  const shown = [...rows].find(row => row.checkVisibility({ visibilityProperty: true }))
  if (shown) shown.focus()
  else if (framesLeft > 0 && [held, document.body].includes(document.activeElement))
    requestAnimationFrame(() => focusSidebarList(held, framesLeft - 1))
}

/** Takes the keyboard from the right sidebar back to what the active tab shows. */
export function leaveSidebar(): void {
  const held = document.activeElement
  if (!(held instanceof HTMLElement) || !held.closest('aside')) return
  held.blur()
  requestAnimationFrame(() => {
    // A tab that was chosen just now may have taken it.
    if (document.activeElement !== document.body) return
    const fields = document.querySelectorAll<HTMLElement>(
      '#task-main-content :is(.xterm-helper-textarea, [role=textbox], [role=document])',
    )
    // The last one of a diff is the side that can be edited.
    const shown = [...fields].findLast(field => field.checkVisibility({ visibilityProperty: true }))
    shown?.focus()
  })
}
