import { createContext, use, useEffect, useMemo, useRef, useState, type ReactNode, type RefObject } from 'react'

import type { TerminalSize } from '#shared/terminals.ts'

import { measureDimensions } from './measure.ts'
import { PaneSizer } from './pane-sizer.ts'

export interface PaneSizing {
  /** Reports how many cells fit into the pane. All its sessions get that size, even hidden ones. */
  reportDimensions(cols: number, rows: number): void
  /** Returns the size that the sessions were last given. */
  getCurrentDimensions(): TerminalSize | null
  containerRef: RefObject<HTMLDivElement | null>
  measureCurrentDimensions(cellWidth: number, cellHeight: number): TerminalSize | null
}

const PaneSizingContext = createContext<PaneSizing | null>(null)

/** The container of each pane, by the pane's id. */
const paneRegistry = new Map<string, HTMLElement>()

/** A pane that shows one of several sessions at a time. `sessionIds` lists all of them. */
export function PaneSizingProvider(props: { paneId: string; sessionIds: string[]; children: ReactNode }) {
  const { paneId, sessionIds, children } = props
  const containerRef = useRef<HTMLDivElement>(null)
  const [sizer] = useState(() => new PaneSizer())

  useEffect(() => {
    const container = containerRef.current!
    paneRegistry.set(paneId, container)
    return () => {
      if (paneRegistry.get(paneId) === container) paneRegistry.delete(paneId)
    }
  }, [paneId])
  useEffect(() => sizer.setSessions(sessionIds), [sizer, sessionIds])
  useEffect(() => () => sizer.dispose(), [sizer])

  const context = useMemo<PaneSizing>(
    () => ({
      reportDimensions: (cols, rows) => sizer.report(cols, rows),
      getCurrentDimensions: () => sizer.size,
      containerRef,
      measureCurrentDimensions: (cellWidth, cellHeight) =>
        containerRef.current && measureDimensions(containerRef.current, cellWidth, cellHeight),
    }),
    [sizer],
  )
  return (
    <div ref={containerRef} className="size-full overflow-hidden">
      <PaneSizingContext value={context}>{children}</PaneSizingContext>
    </div>
  )
}

export function usePaneSizingContext(): PaneSizing | null {
  return use(PaneSizingContext)
}

export function getPaneContainer(paneId: string): HTMLElement | null {
  return paneRegistry.get(paneId) ?? null
}

/** The approximate size of a character, used until an emulator has measured it. */
const USUAL_CELL = { width: 8, height: 16 }

/** Returns the approximate size of a new terminal in the drawer, so that its shell starts with it. */
export function getTerminalsPaneSize(): TerminalSize | undefined {
  const container = getPaneContainer('terminal-drawer')
  return (container && measureDimensions(container, USUAL_CELL.width, USUAL_CELL.height)) ?? undefined
}
