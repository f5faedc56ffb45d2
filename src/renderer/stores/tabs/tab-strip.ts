/** Tabs in their order, one of which is active. */
export interface TabStripState {
  tabOrder: string[]
  /** Absent while there are no tabs. It need not be one of them: a strip may learn of its tabs later. */
  activeTabId: string | undefined
}

// All of these change the strip that they are given, so they belong into an action.

export function addTabId({ tabOrder }: TabStripState, id: string): void {
  if (!tabOrder.includes(id)) tabOrder.push(id)
}

/** The right neighbour of the active tab takes its place, or else the last tab. */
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

/** From 0 on; a number past the end means the last tab. */
export function setTabActiveIndex(strip: TabStripState, index: number): void {
  if (index >= 0) strip.activeTabId = strip.tabOrder[index] ?? strip.tabOrder.at(-1) ?? strip.activeTabId
}
