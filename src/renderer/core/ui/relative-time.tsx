import { useEffect, useMemo, useReducer } from 'react'

import { parseTimestamp, toCompactLabel, toFullLabel, type Timestamp } from './timestamps.ts'

const TICK_MS = 60_000

export interface RelativeTimeProps {
  value: Timestamp
  /** Shows "5m" instead of "5 minutes ago". */
  compact?: boolean
  /** Adds "ago" to the compact form. */
  ago?: boolean
  className?: string
}

export function RelativeTime({ value, compact, ago, className }: RelativeTimeProps) {
  const date = useMemo(() => parseTimestamp(value), [value])
  if (!date) return <span className={className}>—</span>
  return <TimeLabel date={date} compact={compact} ago={ago} className={className} />
}

function TimeLabel({ date, compact, ago, className }: Omit<RelativeTimeProps, 'value'> & { date: Date }) {
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    // Updates at full minutes since the time shown, so that all labels of the same time agree.
    const waitForTick = () => TICK_MS - ((Date.now() - date.getTime()) % TICK_MS)
    const tick = () => {
      redraw()
      timer = setTimeout(tick, waitForTick())
    }
    let timer = setTimeout(tick, waitForTick())
    return () => clearTimeout(timer)
  }, [date])
  return (
    <time data-slot="relative-time" dateTime={date.toISOString()} className={className}>
      {compact ? toCompactLabel(date) : toFullLabel(date)}
      {compact && ago && <span className="text-foreground-muted"> ago</span>}
    </time>
  )
}
