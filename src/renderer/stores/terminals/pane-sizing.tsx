import { createContext, use, useEffect, useMemo, useRef, type ReactNode, type RefObject } from 'react'

import type { TerminalSize } from '#shared/terminals.ts'

import { rpc } from '../../core/rpc/index.ts'
import { measureDimensions } from './measure.ts'

export interface PaneSizing {
  /** Tells what fits into the pane that is shown. All its sessions get that size, shown or not. */
  reportDimensions(cols: number, rows: number): void
  /** The size that the sessions were given last. */
  getCurrentDimensions(): TerminalSize | null
  containerRef: RefObject<HTMLDivElement | null>
  measureCurrentDimensions(cellWidth: number, cellHeight: number): TerminalSize | null
}

const PaneSizingContext = createContext<PaneSizing | null>(null)
const paneRegistry = new Map<string, HTMLElement>()

export function PaneSizingProvider(props: { paneId: string; sessionIds: string[]; children: ReactNode }) {
  const { paneId, sessionIds, children } = props
  const containerRef = useRef<HTMLDivElement>(null)
  const size = useRef<TerminalSize>(null)
  useEffect(() => {
    const container = containerRef.current!
    paneRegistry.set(paneId, container)
    return () => void paneRegistry.delete(paneId)
  }, [paneId])
  const context = useMemo<PaneSizing>(
    () => ({
      reportDimensions: (cols, rows) => {
        size.current = { cols, rows }
        for (const id of sessionIds) void rpc.pty.resize(id, cols, rows)
      },
      getCurrentDimensions: () => size.current,
      containerRef,
      measureCurrentDimensions: (width, height) =>
        containerRef.current && measureDimensions(containerRef.current, width, height),
    }),
    [sessionIds],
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

/** About how large a new terminal of the drawer will be, before any has been drawn. */
export function getTerminalsPaneSize(): TerminalSize | undefined {
  const container = getPaneContainer('terminal-drawer')
  return (container && measureDimensions(container, 8, 16)) ?? undefined
}
