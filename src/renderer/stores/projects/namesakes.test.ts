import { expect, test } from 'vitest'

import { findPlaces } from './namesakes.ts'

const project = (id: string, path: string, host?: string) => ({ data: { id, name: 'app', path }, host })

test.each([
  [['/home/ada/app'], []],
  [
    ['/home/ada/one/app', '/home/ada/two/app'],
    ['one/app', 'two/app'],
  ],
  [
    ['/home/ada/app', '/home/ada/app/inner', '/home/ada/old/app'],
    ['app', 'app/inner', 'old/app'],
  ],
  [
    ['/home/ada', '/home/ada/app'],
    ['ada', 'app'],
  ],
  [
    [String.raw`C:\code\app`, String.raw`D:\code\app`],
    ['C:/code/app', 'D:/code/app'],
  ],
])('projects of one name in %j are told apart by %j', (paths, expected) => {
  const others = [{ data: { id: 'x', name: 'other', path: '/home/other' } }]
  const places = findPlaces([...paths.map((path, index) => project(`${index}`, path)), ...others])
  expect([...places.values()]).toEqual(expected)
})

test('projects with the same path on several machines are told apart by the machine', () => {
  const places = findPlaces([project('a', '/srv/app'), project('b', '/srv/app', 'box'), project('c', '/x', 'hub')])
  expect([...places.values()]).toEqual(['srv/app', 'box:srv/app', 'hub:x'])
})
