import { useRef, useState, type KeyboardEvent, type ReactNode } from 'react'

import { isRowKey } from '../../core/virtual-rows/index.ts'

const NAME = '[data-row-name]'

/** Returns the element above or below in the same column, or the nearest one if that column ends earlier. */
function findVertically(all: HTMLElement[], from: HTMLElement, isDown: boolean): HTMLElement | undefined {
  const start = from.getBoundingClientRect()
  const places = all
    .map(element => ({ element, box: element.getBoundingClientRect() }))
    .filter(({ box }) => (isDown ? box.top >= start.bottom : box.bottom <= start.top))
  const row = isDown ? places[0]?.box.top : places.at(-1)?.box.top
  const inRow = places.filter(({ box }) => box.top === row)
  return inRow.toSorted((a, b) => Math.abs(a.box.left - start.left) - Math.abs(b.box.left - start.left))[0]?.element
}

interface ItemGridProps {
  /** The sections in their order. Each contains an `ItemRow` per item, whose key must be unique among all sections. */
  sections: {
    title: string
    items: { key: string; render: (tabIndex: number) => ReactNode }[]
  }[]
}

/** Items in two columns, or in one if the page is narrow. Only one can be reached with Tab, the others with the arrow keys. */
export function ItemGrid({ sections }: ItemGridProps) {
  const [focused, setFocused] = useState<string>()
  const grid = useRef<HTMLDivElement>(null)
  const keys = sections.flatMap(({ items }) => items.map(({ key }) => key))
  const stop = focused !== undefined && keys.includes(focused) ? focused : keys[0]

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const from = (event.target as Element).closest('[data-row]')?.querySelector<HTMLElement>(NAME)
    if (!from || !isRowKey(event)) return
    const all = [...grid.current!.querySelectorAll<HTMLElement>(NAME)]
    const index = all.indexOf(from)
    const next = {
      ArrowLeft: () => all[index - 1],
      ArrowRight: () => all[index + 1],
      ArrowUp: () => findVertically(all, from, false),
      ArrowDown: () => findVertically(all, from, true),
      Home: () => all[0],
      End: () => all.at(-1),
    }[event.key]
    if (!next) return
    event.preventDefault()
    next()?.focus()
  }

  return (
    <div
      ref={grid}
      className="-mr-3.5 -ml-2 min-h-0 scrollbar-slim flex-1 scroll-pt-8 overflow-x-hidden overflow-y-auto pb-16"
      onKeyDown={onKeyDown}
      onFocus={({ target }) => setFocused(target.closest<HTMLElement>('[data-row]')?.dataset.row)}
    >
      {sections.map(
        ({ title, items }) =>
          items.length > 0 && (
            <section key={title} aria-label={title} className="not-first:mt-3">
              <h2 className="sticky top-0 z-2 h-8 bg-background-1 px-2 pt-2 text-small text-foreground-passive">
                {title}
              </h2>
              <ul className="grid grid-cols-1 gap-x-4 gap-y-0.5 @min-[720px]:grid-cols-2">
                {items.map(({ key, render }) => (
                  <li key={key} data-row={key} className="h-14 min-w-0">
                    {render(key === stop ? 0 : -1)}
                  </li>
                ))}
              </ul>
            </section>
          ),
      )}
    </div>
  )
}
