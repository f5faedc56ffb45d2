import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'

import { navigation } from '../../core/navigation/index.ts'
import { panelDragStore, useParams, WorkspaceLayout, WorkspaceLayoutContextProvider } from './index.ts'

vi.stubGlobal('tolvan', { invoke: () => Promise.resolve(null) })
afterEach(cleanup)

test('the store reports a drag of a divider, and its end in every case', () => {
  const { unmount } = render(
    <WorkspaceLayoutContextProvider>
      <WorkspaceLayout leftSidebar="Sidebar" mainContent="View" />
    </WorkspaceLayoutContextProvider>,
  )
  const changes: boolean[] = []
  panelDragStore.subscribe(() => changes.push(panelDragStore.getSnapshot()))
  const line = screen.getByRole('separator')
  line.setPointerCapture = () => {}
  for (const end of ['pointerUp', 'pointerCancel'] as const) {
    fireEvent.pointerDown(line)
    fireEvent[end](line)
  }
  fireEvent.pointerDown(line)
  unmount()
  expect(changes).toEqual([true, false, true, false, true, false])
})

test('changes of a view’s parameters also reach components that are no MobX observers', () => {
  const Tab = () => {
    const { params, setParams } = useParams('library')
    return <button onClick={() => setParams({ tab: 'prompts' })}>{params.tab ?? 'none'}</button>
  }
  render(<Tab />)
  const button = screen.getByRole('button')
  expect(button.textContent).toBe('none')
  fireEvent.click(button)
  expect(button.textContent).toBe('prompts')
  expect(navigation.currentViewId).toBe('home')
})
