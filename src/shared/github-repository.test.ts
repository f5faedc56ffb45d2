import { expect, test } from 'vitest'

import { parseGitHubRepository } from './github-repository.ts'

test.each([
  'git@github.com:acme/App.js',
  // With keys that a company has certified.
  'org-12345@github.com:acme/App.js',
  'git@GitHub.com:acme/App.js.git',
  'git@github.com:/acme/App.js.git',
  // A name of the person's SSH settings, for the second of two accounts.
  'git@github.com-work:acme/App.js.git',
  'https://www.github.com/acme/App.js/pull/7/files?w=1#top',
  ' http://github.com/acme/App.js.GIT ',
  'ssh://git@github.com/acme/App.js.git',
  'ssh://git@ssh.github.com:443/acme/App.js.git',
  'git@ssh.github.com:acme/App.js',
  'https://ada:p@ss@github.com/acme/App.js.git',
  'acme/App.js',
])('%s is parsed as a repository', input => {
  expect(parseGitHubRepository(input)).toEqual({
    owner: 'acme',
    repo: 'App.js',
    nameWithOwner: 'acme/App.js',
    repositoryUrl: 'https://github.com/acme/app.js',
  })
})

test.each([
  '',
  'https://gitlab.com/acme/app',
  'git@github.com.example.com:acme/app',
  'git@github.com-work.example.com:acme/app',
  'https://github.com@example.com/acme/app',
  'https://github.com:443@example.com/acme/app',
  'https://example.com/@github.com/acme/app',
  'acme/app/issues',
  'acme/.git',
  'acme',
  '../app',
])('"%s" is not parsed as a repository', input => expect(parseGitHubRepository(input)).toBeNull())
