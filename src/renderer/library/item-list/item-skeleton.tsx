import { cn } from '../../core/ui/index.ts'

/** Uneven, to look like the names and descriptions that will appear there. */
const WIDTHS = [
  ['w-[22%]', 'w-[58%]'],
  ['w-[30%]', 'w-[46%]'],
  ['w-[18%]', 'w-[64%]'],
  ['w-[26%]', 'w-[40%]'],
  ['w-[34%]', 'w-[52%]'],
]

interface ItemSkeletonProps {
  rowHeight?: number
  /** Whether the rows begin with a picture. */
  hasPicture?: boolean
}

/** A placeholder for an `ItemList` that is loading. It appears after 300 ms, so that fast lists do not flicker. */
export function ItemSkeleton({ rowHeight = 56, hasPicture = false }: ItemSkeletonProps) {
  return (
    <div role="status" aria-label="Loading" className="animate-late">
      {WIDTHS.map(([name, description]) => (
        <div key={name} className="flex items-center gap-3" style={{ height: rowHeight }}>
          {hasPicture && <div className="size-10 shrink-0 rounded-panel bg-selected" />}
          <div className="grid flex-1 gap-2.5">
            <div className={cn('h-2 rounded-full bg-selected', name)} />
            <div className={cn('h-2 rounded-full bg-hover', description)} />
          </div>
        </div>
      ))}
    </div>
  )
}
