export type Frequency = 'daily' | 'weekly' | 'monthly' | 'custom'

/** What the schedule picker shows. Fields that the frequency does not need keep their values. */
export interface ScheduleFields {
  frequency: Frequency
  hour: number
  minute: number
  /** 0 is Sunday. Never empty. */
  daysOfWeek: number[]
  dayOfMonth: number
  customCron: string
}

/** Minute, hour, day of the month, any month, days of the week. */
const PRESET = /^([0-5]?\d)\s+([01]?\d|2[0-3])\s+(\*|0?[1-9]|[12]\d|3[01])\s+\*\s+(\*|[0-6](?:,[0-6])*)$/

/**
 * Schedules that the picker could not write back as they are, such as "0 9-17 * * 1-5", are shown as texts. Otherwise
 * the next change would destroy them.
 */
export function parseCron(text: string): ScheduleFields {
  const fields: ScheduleFields = {
    frequency: 'custom',
    hour: 7,
    minute: 0,
    daysOfWeek: [1],
    dayOfMonth: 1,
    customCron: text,
  }
  const [, minute, hour, dayOfMonth, daysOfWeek] = PRESET.exec(text.trim()) ?? []
  if (minute === undefined || (dayOfMonth !== '*' && daysOfWeek !== '*')) return fields
  const time = { hour: Number(hour), minute: Number(minute) }
  if (dayOfMonth !== '*') return { ...fields, ...time, frequency: 'monthly', dayOfMonth: Number(dayOfMonth) }
  if (daysOfWeek === '*') return { ...fields, ...time, frequency: 'daily' }
  return { ...fields, ...time, frequency: 'weekly', daysOfWeek: daysOfWeek!.split(',').map(Number) }
}

export function buildCron({ frequency, hour, minute, daysOfWeek, dayOfMonth, customCron }: ScheduleFields): string {
  return {
    daily: `${minute} ${hour} * * *`,
    weekly: `${minute} ${hour} * * ${daysOfWeek.toSorted((a, b) => a - b).join(',')}`,
    monthly: `${minute} ${hour} ${dayOfMonth} * *`,
    custom: customCron,
  }[frequency]
}
