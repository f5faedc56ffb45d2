export interface ShownTab {
  taskId: string
  tabId: string
}

// In this storage, because a worker can write there while the window itself is stopped.
const STORE = 'stopping-tab'

export async function recordStoppingTab(tab: ShownTab): Promise<void> {
  await (await caches.open(STORE)).put('/tab', Response.json(tab))
}

export async function forgetStoppingTab(): Promise<void> {
  await caches.delete(STORE)
}

/** The tab that stopped the window the last time. It is returned only once. */
export async function takeStoppingTab(): Promise<ShownTab | undefined> {
  if (!(await caches.has(STORE))) return undefined
  const record = await (await caches.open(STORE)).match('/tab')
  await forgetStoppingTab()
  return record?.json() as Promise<ShownTab | undefined>
}
