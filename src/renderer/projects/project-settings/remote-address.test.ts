import { expect, test } from 'vitest'

import { describeRemote } from './remote-address.ts'

test.each([
  ['git@github.com:Acme/App.git', 'Acme/App', 'https://github.com/acme/app'],
  ['https://me:token@github.com/acme/app.git', 'acme/app', 'https://github.com/acme/app'],
  [
    'https://me:p@ss@git.example.com/team/app.git',
    'git.example.com/team/app.git',
    'https://git.example.com/team/app.git',
  ],
  ['https://git.example.com/@team/app', 'git.example.com/@team/app', 'https://git.example.com/@team/app'],
  ['git@git.example.com:team/app.git', 'git.example.com:team/app.git', undefined],
  ['ssh://me:secret@git.example.com:22/app', 'ssh://git.example.com:22/app', undefined],
  ['/srv/git/a@b.git', '/srv/git/a@b.git', undefined],
])('%s', (address, label, page) => {
  expect(describeRemote(address)).toMatchObject({ label, page })
})
