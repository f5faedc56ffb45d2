import { act, renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'

import { useTaskName } from './use-task-name.ts'

test('a typed name stays when a suggestion arrives late, but not for another issue or project', () => {
  const initialProps: Parameters<typeof useTaskName>[0] = { isPending: true, source: 'a', resetKey: 'p' }
  const { result, rerender } = renderHook(useTaskName, { initialProps })
  const type = (text: string) => act(() => result.current.handleTaskNameChange(text))
  expect(result.current).toMatchObject({ taskName: '', isPending: true })
  type('Über mine')
  expect(result.current).toMatchObject({ taskName: 'ber-mine', isPending: false, showSlugHint: true })
  rerender({ generatedName: 'late', source: 'a', resetKey: 'p' })
  expect(result.current.taskName).toBe('ber-mine')
  rerender({ isPending: true, source: 'b', resetKey: 'p' })
  expect(result.current).toMatchObject({ taskName: 'ber-mine', isPending: true })
  rerender({ generatedName: 'of-b', source: 'b', resetKey: 'p' })
  expect(result.current).toMatchObject({ taskName: 'of-b', showSlugHint: false })
  rerender({ source: undefined, resetKey: 'p' })
  expect(result.current.taskName).toBe('of-b')
  type('again')
  rerender({ source: undefined, resetKey: 'q' })
  expect(result.current.taskName).toBe('')
})
