// Imported one by one, because the whole library takes seconds to load where it is not bundled, as in tests.
import { formatDistanceStrict } from 'date-fns/formatDistanceStrict'
import { isValid } from 'date-fns/isValid'
import { parseISO } from 'date-fns/parseISO'

const MINUTE_MS = 60_000

const UNITS: Record<string, string> = { minute: 'm', hour: 'h', day: 'd', month: 'mo', year: 'y' }

export type Timestamp = Date | number | string | null | undefined

/** Parses a date, milliseconds, an ISO text, or the database's format, which has no time zone and is in UTC. */
export function parseTimestamp(input: Timestamp): Date | undefined {
  if (input instanceof Date || typeof input === 'number') {
    const date = new Date(input)
    return isValid(date) ? date : undefined
  }
  const text = (input ?? '').trim()
  const hasZone = /[Z+]|-\d{2}:\d{2}$/.test(text)
  const date = parseISO(hasZone ? text : `${text.replace(' ', 'T')}Z`)
  return isValid(date) ? date : undefined
}

/** Returns "now" or the number of full units: 5m, 3h, 2d, 4mo, 1y. */
export function toCompactLabel(date: Date): string {
  const now = new Date()
  if (now.getTime() - date.getTime() < MINUTE_MS) return 'now'
  const [count, unit = ''] = formatDistanceStrict(date, now, { roundingMethod: 'floor' }).split(' ')
  return `${count}${UNITS[unit.replace(/s$/, '')]}`
}

/** Returns a text such as "3 minutes ago" or "in 2 days". */
export function toFullLabel(date: Date): string {
  return formatDistanceStrict(date, new Date(), { addSuffix: true })
}
