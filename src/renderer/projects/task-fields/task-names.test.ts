import { expect, test } from 'vitest'

import { getIssueTaskName, liveTransformTaskName, normalizeTaskName } from './index.ts'

test.each([
  ['Fix Login Page', 'fix-login-page', 'fix-login-page'],
  ['  a  b ', '-a-b-', 'a-b'],
  ['Über_Feature!', 'berfeature', 'berfeature'],
  ['x'.repeat(70), 'x'.repeat(64), 'x'.repeat(64)],
])('"%s" becomes "%s" while typing, and then "%s"', (text, typed, name) => {
  expect([liveTransformTaskName(text), normalizeTaskName(text)]).toEqual([typed, name])
})

test('only Linear issues suggest a task name', () => {
  const branchName = 'user/eng-123-fix-login'
  expect(getIssueTaskName({ provider: 'linear', branchName })).toBe('user-eng-123-fix-login')
  expect(getIssueTaskName({ provider: 'linear', branchName: ' ' })).toBeUndefined()
  expect(getIssueTaskName({ provider: 'jira', branchName })).toBeUndefined()
})
