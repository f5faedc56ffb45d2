import { expect, test } from 'vitest'

import { Places } from './index.ts'

test('only a few works run at once, except for hurried ones, and a failed one makes room too', async () => {
  const places = new Places(2)
  const started: string[] = []
  const ends = new Map<string, (error?: Error) => void>()
  const work = (id: string) =>
    places.run(id, async () => {
      started.push(id)
      await new Promise<void>((resolve, reject) => ends.set(id, error => (error ? reject(error) : resolve())))
    })
  const results = Promise.allSettled(['a', 'b', 'c', 'd', 'e', 'f'].map(work))
  const story: string[] = []
  const note = async () => {
    await new Promise(setImmediate)
    story.push(started.join(''))
  }
  await note()
  places.hurry('e')
  places.hurry('gone')
  await note()
  for (const id of ['a', 'e', 'b', 'c', 'd', 'f']) {
    ends.get(id)!(id === 'a' ? new Error('no') : undefined)
    await note()
  }
  expect(story).toEqual(['ab', 'abe', 'abe', 'abec', 'abecd', 'abecdf', 'abecdf', 'abecdf'])
  expect((await results).map(({ status }) => status)).toEqual(['rejected', ...Array(5).fill('fulfilled')])
})
