import { expect, test } from 'vitest'

import { createPlaces } from './index.ts'

test('only a few works run at once, and a failed one makes room too', async () => {
  const inPlace = createPlaces(2)
  const ends: (() => void)[] = []
  const works = Array.from({ length: 5 }, (_, index) =>
    inPlace(
      () =>
        new Promise<number>((resolve, reject) =>
          ends.push(() => (index === 0 ? reject(new Error('no')) : resolve(index))),
        ),
    ),
  )
  const results = Promise.allSettled(works)
  const soon = () => new Promise(setImmediate)
  const started: number[] = []
  for (let index = 0; index < 5; index++) {
    await soon()
    started.push(ends.length)
    ends[index]!()
  }
  expect(started).toEqual([2, 3, 4, 5, 5])
  expect((await results).map(({ status }) => status)).toEqual(['rejected', ...Array(4).fill('fulfilled')])
})
