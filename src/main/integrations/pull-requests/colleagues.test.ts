/*
 * Checks when a pull request counts as a colleague's: the author must belong to the repository and
 * also own the fork. The answers are yes, no and undefined, and the last one means that GitHub
 * gave no usable information. One mirror serves all cases, and it is closed even if a check fails.
 */
import { expect, test } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { openMirror } from '../../../../tests/support/mirror.ts'
import { isColleaguesRequest } from './index.ts'

test('GitHub says whether a colleague has opened a request from a fork of their own', async () => {
  const { github, app, close } = await openMirror()
  // "App" here and "app" in `ask` differ in case on purpose: both must count as the same
  // repository.
  const forkOf = (login: string) => ({ url: `https://github.com/${login}/App`, owner: { login } })
  const open = (
    login: string,
    authorAssociation: string | undefined,
    headRepository: ReturnType<typeof forkOf> | null,
  ) => app.add({ author: { login, avatarUrl: '', url: '' }, authorAssociation, headRepository }).url
  const ask = (request: string, owner = 'bob') => isColleaguesRequest(request, `https://github.com/${owner}/app`)
  try {
    for (const [association, answer] of [
      ['OWNER', true],
      ['MEMBER', true],
      ['COLLABORATOR', true],
      ['CONTRIBUTOR', false],
      ['NONE', false],
      [undefined, undefined],
    ] as const) {
      // The association stands in the compared pair so that a failure shows which case it was.
      expect([association, await ask(open('bob', association, forkOf('bob')))]).toEqual([association, answer])
    }
    // A colleague has opened it for a stranger.
    expect(await ask(open('bob', 'MEMBER', forkOf('eve')), 'eve')).toBe(false)
    // Without a head repository nobody can be shown to own the fork, so the answer is no.
    expect(await ask(open('bob', 'MEMBER', null))).toBe(false)
    const request = open('bob', 'MEMBER', forkOf('bob'))
    // The request comes from bob's fork, but eve's is the one asked about.
    expect(await ask(request, 'eve')).toBe(false)
    // An address outside GitHub and an unknown number both leave the question open, which differs
    // from a no.
    expect(await ask('https://gitlab.example/acme/app/pull/1')).toBeUndefined()
    expect(await ask('https://github.com/acme/app/pull/99')).toBeUndefined()
    expectLogged(/GitHub does not say who has opened a pull request/)
    github.disturb('POST /graphql', { status: 401, body: { message: 'Bad credentials' } })
    expect(await ask(request)).toBeUndefined()
  } finally {
    await close()
  }
})
