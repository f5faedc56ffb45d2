import { useVirtualizer } from '@tanstack/react-virtual'
import { useImperativeHandle, useRef, type CSSProperties, type ReactNode, type Ref } from 'react'

import { ComboboxList } from './combobox.tsx'

/** The height of a menu row. */
const ROW_PX = 28

export type ScrollToItem = (index: number) => void

/** Props for the rendered item, which needs its position for screen readers. */
interface ItemPlace {
  index: number
  style: CSSProperties
  'aria-setsize': number
  'aria-posinset': number
}

interface ComboboxVirtualListProps<T> {
  items: readonly T[]
  /**
   * Call it in `onItemHighlighted` to scroll the item into view. The combobox itself cannot find items that are not
   * rendered.
   */
  scrollTo: Ref<ScrollToItem>
  children: (item: T, place: ItemPlace) => ReactNode
}

/** A long list that renders only the visible items. For a combobox with `virtualized`. */
export function ComboboxVirtualList<T>({ items, scrollTo, children }: ComboboxVirtualListProps<T>) {
  const list = useRef<HTMLDivElement>(null)
  const virtual = useVirtualizer({
    count: items.length,
    getScrollElement: () => list.current,
    estimateSize: () => ROW_PX,
    overscan: 5,
    scrollPaddingStart: 4,
    scrollPaddingEnd: 4,
  })
  useImperativeHandle(scrollTo, () => index => virtual.scrollToIndex(index), [virtual])
  return (
    <ComboboxList ref={list}>
      <div role="presentation" className="relative" style={{ height: virtual.getTotalSize() }}>
        {virtual.getVirtualItems().map(({ index, start }) =>
          children(items[index]!, {
            index,
            style: { position: 'absolute', insetInline: 0, top: start, height: ROW_PX },
            'aria-setsize': items.length,
            'aria-posinset': index + 1,
          }),
        )}
      </div>
    </ComboboxList>
  )
}
