/** An ordered list of tabs, one of which is active. */
export interface TabStripState {
  tabOrder: string[]
  /** Undefined if there are no tabs. May also be an id that is not in `tabOrder`, since tabs can load later. */
  activeTabId: string | undefined
}

// These functions change the given strip, so call them inside a MobX action.

export function addTabId({ tabOrder }: TabStripState, id: string): void {
  if (!tabOrder.includes(id)) tabOrder.push(id)
}

/** If the active tab is removed, its right neighbour becomes active, or else the last tab. */
export function removeTabId(strip: TabStripState, id: string): void {
  const position = strip.tabOrder.indexOf(id)
  if (position === -1) return
  strip.tabOrder.splice(position, 1)
  if (strip.activeTabId === id) strip.activeTabId = strip.tabOrder[position] ?? strip.tabOrder.at(-1)
}

export function setTabActive(strip: TabStripState, id: string): void {
  strip.activeTabId = id
}

export function reorderTabIds({ tabOrder }: TabStripState, from: number, to: number): void {
  if (from === to) return
  const moved = tabOrder.splice(from, 1)
  tabOrder.splice(to, 0, ...moved)
}

/** Stops at the last tab. */
export function setNextTabActive(strip: TabStripState): void {
  const { tabOrder, activeTabId } = strip
  if (activeTabId === undefined) return
  strip.activeTabId = tabOrder[tabOrder.indexOf(activeTabId) + 1] ?? activeTabId
}

/** Stops at the first tab. */
export function setPreviousTabActive(strip: TabStripState): void {
  const { tabOrder, activeTabId } = strip
  if (activeTabId === undefined) return
  strip.activeTabId = tabOrder[tabOrder.indexOf(activeTabId) - 1] ?? activeTabId
}

/** Starts at 0. An index past the end selects the last tab. */
export function setTabActiveIndex(strip: TabStripState, index: number): void {
  if (index >= 0) strip.activeTabId = strip.tabOrder[index] ?? strip.tabOrder.at(-1) ?? strip.activeTabId
}
