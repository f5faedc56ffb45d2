import { Cron } from 'croner'

function parseSchedule(schedule: string, timezone?: string): Cron {
  // The parser takes a date too, and such an automation would never run again.
  if (!/^\s*(@\S+|\S+(\s+\S+){4})\s*$/.test(schedule)) {
    throw new TypeError(`A schedule has five fields, such as "0 7 * * *", or a name, such as "@daily": ${schedule}`)
  }
  return new Cron(schedule, { timezone, mode: '5-part' })
}

/** Returns the first time after now as ISO 8601. Throws when there is none. */
export function computeNextRunAt(schedule: string, timezone = 'UTC'): string {
  const next = parseSchedule(schedule, timezone).nextRun()
  if (!next) throw new Error(`Could not compute next run for schedule: ${schedule}`)
  return next.toISOString()
}

export function previewSchedule(schedule: string, timezone = 'UTC', count = 5): string[] {
  const times = parseSchedule(schedule, timezone).nextRuns(count)
  return times.map(time => time.toISOString())
}

export function isValidSchedule(schedule: string): boolean {
  try {
    parseSchedule(schedule)
    return true
  } catch {
    return false
  }
}
