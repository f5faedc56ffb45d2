import type { ComponentType, ReactNode } from 'react'

import type { CommandProvider } from '../commands/index.ts'
import { preload } from '../lazy/index.ts'
import type { ViewId, ViewParams } from '../navigation/index.ts'

interface ViewDefinition<V extends ViewId> {
  /** Lies around the view and around the dialogs that are opened from it. */
  WrapView?: ComponentType<ViewParams[V] & { children: ReactNode }>
  TitlebarSlot?: ComponentType
  MainPanel: ComponentType
  /** Commands that there are while the view is shown. */
  commandProvider?: (params: ViewParams[V]) => CommandProvider
}

/** The views that there are. Each is put here by a `register.ts` beside its own code. */
export const views: { [V in ViewId]?: ViewDefinition<V> } = {}

/** Begins to fetch the code of a view that is probably shown next, so that nobody waits for it then. */
export function preloadView(viewId: ViewId): void {
  const { TitlebarSlot, MainPanel } = views[viewId] ?? {}
  for (const slot of [TitlebarSlot, MainPanel]) void (slot && preload(slot))?.catch(() => {})
}
