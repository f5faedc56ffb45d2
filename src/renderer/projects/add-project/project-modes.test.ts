import { act, renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'

import { useCloneMode, useNewMode, usePickMode } from './project-modes.ts'

/** Applies each step to the latest state, as a person would. */
function drive<T>(use: () => T) {
  const { result } = renderHook(use)
  return { state: result, step: (change: (state: T) => void) => act(() => change(result.current)) }
}

test('a picked folder names the project until the name is edited, and is only made a repository on request', () => {
  const { state, step } = drive(usePickMode)
  expect(state.current.request).toBeUndefined()
  step(mode => mode.setPath('/work/one'))
  step(mode => mode.setInitGitRepository(true))
  expect(state.current.request).toMatchObject({ name: 'one', path: '/work/one', initGitRepository: true })
  step(mode => mode.setPath('/'))
  expect(state.current.request).toMatchObject({ name: 'one', path: '/', initGitRepository: false })
  step(mode => mode.setPath('/work/mono/web'))
  step(mode => mode.suggestName('/work/mono'))
  expect(state.current.request).toMatchObject({ name: 'mono', path: '/work/mono/web' })
  step(mode => mode.setName('Mine'))
  step(mode => mode.setPath('/work/two'))
  step(mode => mode.suggestName('/work'))
  expect(state.current.name).toBe('Mine')
})

test('a new repository and its project share a name until one of them is edited', () => {
  const { state, step } = drive(() => useNewMode('/code', ['ada', 'team']))
  step(mode => mode.setName('demo'))
  expect(state.current.request).toMatchObject({ repositoryName: 'demo', repositoryOwner: 'ada', path: '/code' })
  step(mode => mode.setRepositoryName('demo-repo'))
  expect(state.current.name).toBe('demo-repo')
  step(mode => mode.setName('Demo'))
  expect(state.current.request).toMatchObject({ name: 'Demo', repositoryName: 'demo-repo' })
})

test('a clone is named after its address, and no name leads outside the chosen folder', () => {
  const { state, step } = drive(() => useCloneMode('/code'))
  step(mode => mode.setRepositoryUrl('https://git.example/team/tool.git'))
  expect(state.current.request).toMatchObject({ name: 'tool', path: '/code' })
  for (const name of ['..', '../x', 'a/b', String.raw`a\b`]) {
    step(mode => mode.setName(name))
    expect(state.current).toMatchObject({ request: undefined, nameFault: expect.any(String) })
  }
  step(mode => mode.setName('..a'))
  expect(state.current.request).toMatchObject({ name: '..a' })
})
