import { expect, test } from 'vitest'

import { createSharedRead } from './index.ts'

test('each caller gets a value that was read after its call, with as few reads as possible', async () => {
  const readings: { answer: () => void; fail: () => void }[] = []
  const ask = createSharedRead(
    () =>
      new Promise<number>((resolve, reject) => {
        const number = readings.length + 1
        readings.push({ answer: () => resolve(number), fail: () => reject(new Error('no line')) })
      }),
  )
  const soon = () => new Promise(resolve => setTimeout(resolve))
  const first = [ask(), ask()]
  await soon()
  const second = [ask(), ask(), ask()]
  await soon()
  expect(readings).toHaveLength(1)
  readings[0]!.answer()
  expect(await Promise.all(first)).toEqual([1, 1])
  await soon()
  readings[1]!.fail()
  expect((await Promise.allSettled(second)).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected'])
  const third = ask()
  await soon()
  readings[2]!.answer()
  expect(await third).toBe(3)
})
