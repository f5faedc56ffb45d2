import { expect, test } from 'vitest'

import { buildCron, parseCron } from './cron.ts'

test.each([
  ['0 7 * * *', { frequency: 'daily', hour: 7, minute: 0 }],
  ['30 9 * * 1,3,5', { frequency: 'weekly', hour: 9, minute: 30, daysOfWeek: [1, 3, 5] }],
  ['3 22 31 * *', { frequency: 'monthly', hour: 22, minute: 3, dayOfMonth: 31 }],
])('the picker shows %j and writes it back', (schedule, fields) => {
  expect(parseCron(schedule)).toMatchObject(fields)
  expect(buildCron(parseCron(schedule))).toBe(schedule)
})

test('a schedule that the picker could not write back is shown as a text', () => {
  const schedules = [
    '*/15 * * * *',
    '0 9 * 1 *',
    '0 9 1 * 1',
    '0 9 * *',
    '0 9-17 * * 1-5',
    '0,30 9 * * *',
    '0 9 * * MON',
    '0 9 * * 7',
    '0 9 L * *',
    '0 9 1,15 * *',
    '0 24 * * *',
    '@daily',
    ' 0 9 * * 1-5 ',
    '',
  ]
  expect(schedules.map(parseCron).filter(({ frequency }) => frequency !== 'custom')).toEqual([])
  expect(schedules.map(schedule => buildCron(parseCron(schedule)))).toEqual(schedules)
})
