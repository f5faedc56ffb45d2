import type { ComponentType, ReactNode } from 'react'

import type { CommandProvider } from '../commands/index.ts'
import type { ViewId, ViewParams } from '../navigation/index.ts'
import { preload } from './lazily.ts'

interface ViewDefinition<V extends ViewId> {
  /** Wraps the view and the dialogs that are opened from it. */
  WrapView?: ComponentType<ViewParams[V] & { children: ReactNode }>
  TitlebarSlot?: ComponentType
  MainPanel: ComponentType
  /** Commands that exist while the view is shown. */
  commandProvider?: (params: ViewParams[V]) => CommandProvider
}

/** All views. A `register.ts` beside each view's code adds it here. */
export const views: { [V in ViewId]?: ViewDefinition<V> } = {}

/** Starts loading the code of a view that is probably shown next. */
export function preloadView(viewId: ViewId): void {
  const { TitlebarSlot, MainPanel } = views[viewId] ?? {}
  for (const slot of [TitlebarSlot, MainPanel]) void (slot && preload(slot))?.catch(() => {})
}
export { lazily, preload } from './lazily.ts'
