const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS
const MONTH_MS = 30 * DAY_MS
const YEAR_MS = 365 * DAY_MS

const LETTERS = { second: 's', minute: 'm', hour: 'h', day: 'd', month: 'mo', year: 'y' }

/** A day, a time and a time zone, of which the last two can be missing. */
const ISO_TEXT = /^(\d{4}-\d{2}-\d{2})(?:[T ](\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?))?(Z|[+-]\d{2}:?\d{2})?$/

const wording = new Intl.RelativeTimeFormat('en')

export type Timestamp = Date | number | string | null | undefined

/** Parses a date, milliseconds, an ISO text, or the database's format, which has no time zone and is in UTC. */
export function parseTimestamp(input: Timestamp): Date | undefined {
  const date = new Date(typeof input === 'string' ? toFullText(input) : (input ?? Number.NaN))
  return Number.isNaN(date.getTime()) ? undefined : date
}

/** `Date` reads nearly any text with a number in it as some day, so only texts of the right form are handed to it. */
function toFullText(text: string): string {
  const [, day, time = '00:00', zone = 'Z'] = ISO_TEXT.exec(text.trim()) ?? []
  return day ? `${day}T${time}${zone}` : ''
}

/** Returns "now" or the number of full units: 5m, 3h, 2d, 4mo, 1y. */
export function toCompactLabel(date: Date): string {
  const age = Date.now() - date.getTime()
  if (age < MINUTE_MS) return 'now'
  const { count, unit } = inLargestUnit(age, Math.floor)
  return `${count}${LETTERS[unit]}`
}

/** Returns a text such as "3 minutes ago" or "in 2 days". */
export function toFullLabel(date: Date): string {
  const age = Date.now() - date.getTime()
  const { count, unit } = inLargestUnit(Math.abs(age), Math.round)
  return wording.format(age < 0 ? count : -count, unit)
}

const DAY_AND_TIME = new Intl.DateTimeFormat('en-US', {
  month: 'short',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
})

/** Returns a text such as "Jan 1, 07:00", in the time zone of this computer. */
export function formatTime(time: Timestamp): string {
  const date = parseTimestamp(time)
  return date ? DAY_AND_TIME.format(date) : '—'
}

function inLargestUnit(ms: number, round: (count: number) => number): { count: number; unit: keyof typeof LETTERS } {
  if (ms < MINUTE_MS) return { count: round(ms / 1000), unit: 'second' }
  if (ms < HOUR_MS) return { count: round(ms / MINUTE_MS), unit: 'minute' }
  if (ms < DAY_MS) return { count: round(ms / HOUR_MS), unit: 'hour' }
  if (ms < MONTH_MS) return { count: round(ms / DAY_MS), unit: 'day' }
  const months = round(ms / MONTH_MS)
  // Twelve months of 30 days are five days short of a year.
  return months < 12 ? { count: months, unit: 'month' } : { count: Math.max(1, round(ms / YEAR_MS)), unit: 'year' }
}
