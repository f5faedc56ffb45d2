import { PreviewCard } from '@base-ui/react/preview-card'
import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react'

import { cn } from './cn.ts'
import { LAYER, POPUP } from './popup.ts'

/** A pointer that rests this long is not on its way to the card. */
const REST_MS = 150

interface Point {
  x: number
  y: number
}

/** Whether the pointer is in the triangle between the point where it has left the row and the near side of the card. */
function isOnItsWay(from: Point, to: Point, { left, right, top, bottom }: DOMRect): boolean {
  const part = (to.x - from.x) / ((left > from.x ? left : right) - from.x)
  const [highest, lowest] = [top, bottom].map(corner => from.y + (corner - from.y) * part)
  return part > 0 && part <= 1 && to.y >= highest! && to.y <= lowest!
}

/**
 * Shows details of the row under the pointer beside it, for all rows in a list that have `data-card`. On its way to a
 * button in the card, the pointer may cross other rows. Keyboard users must find the same details elsewhere.
 */
export function RowCard({ className, children }: { className?: string; children: (card: string) => ReactNode }) {
  const [row, setRow] = useState<HTMLElement | null>(null)
  const card = useRef<HTMLDivElement>(null)
  const lastOnRow = useRef<Point>({ x: 0, y: 0 })
  const rest = useRef<ReturnType<typeof setTimeout>>(undefined)

  const follow = useEffectEvent(({ target, clientX: x, clientY: y, pointerType }: PointerEvent) => {
    clearTimeout(rest.current)
    const next = (target as Element).closest<HTMLElement>('[data-card]')
    if (pointerType === 'touch' || card.current?.contains(target as Element)) return
    if (next && next === row) lastOnRow.current = { x, y }
    else if (card.current && isOnItsWay(lastOnRow.current, { x, y }, card.current.getBoundingClientRect())) {
      rest.current = setTimeout(() => setRow(next), REST_MS)
    } else setRow(next)
  })
  useEffect(() => {
    // The second event tells of a row that was scrolled under the pointer.
    const types = ['pointermove', 'pointerover'] as const
    // A search can remove the row.
    const hide = () => setRow(null)
    for (const type of types) document.addEventListener(type, follow)
    document.addEventListener('keydown', hide, true)
    return () => {
      clearTimeout(rest.current)
      for (const type of types) document.removeEventListener(type, follow)
      document.removeEventListener('keydown', hide, true)
    }
  }, [])

  return (
    <PreviewCard.Root open={row !== null} onOpenChange={isOpen => isOpen || setRow(null)}>
      <PreviewCard.Portal>
        <PreviewCard.Positioner anchor={row} side="right" sideOffset={8} align="start" className={LAYER}>
          <PreviewCard.Popup
            ref={card}
            data-slot="row-card"
            className={cn(POPUP, 'max-w-(--available-width) p-4', className)}
          >
            {row && children(row.dataset.card!)}
          </PreviewCard.Popup>
        </PreviewCard.Positioner>
      </PreviewCard.Portal>
    </PreviewCard.Root>
  )
}
