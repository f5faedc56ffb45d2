import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { runInAction } from 'mobx'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import type { Project } from '#shared/projects.ts'

import { queryClient } from '../../core/query-cache/index.ts'
import { appState } from '../../stores/app-state/index.ts'
import { createUnmountedProject } from '../../stores/projects/project-store.ts'
import { ProjectMetaCard } from './index.ts'

const PROJECT = { type: 'local', id: 'p', name: 'lantern', logo: null } as Project
let answer: (channel: string, ...args: unknown[]) => unknown
let answerMeta: (meta: unknown) => void
const saved: unknown[][] = []

beforeEach(() => {
  saved.length = 0
  runInAction(() => appState.projects.projects.set('p', createUnmountedProject(PROJECT, 'idle')))
  answer = () => ({ success: true })
  const meta = new Promise(resolve => (answerMeta = resolve))
  vi.stubGlobal('tolvan', {
    invoke: (channel: string, ...args: unknown[]) => {
      if (channel === 'projects.getAllTags') return Promise.resolve(['api', 'web'])
      if (channel === 'projects.getProjectMeta') return meta
      saved.push([channel.replace('projects.', ''), ...args])
      return Promise.resolve(answer(channel, ...args))
    },
  })
})
afterEach(cleanup)

function show() {
  return render(
    <QueryClientProvider client={queryClient}>
      <ProjectMetaCard projectId="p" />
    </QueryClientProvider>,
  )
}
async function load(): Promise<void> {
  await act(async () => answerMeta({ name: 'lantern', description: 'old', tags: ['web'] }))
  await waitFor(() => expect(field('Name').value).toBe('lantern'))
}
const field = (name: string) => screen.getByLabelText<HTMLInputElement>(name)
function type(name: string, value: string): void {
  fireEvent.change(field(name), { target: { value } })
  fireEvent.blur(field(name))
}

test('only changed fields are saved, and nothing before the data has loaded', async () => {
  const { unmount } = show()
  expect([field('Name').disabled, field('Description').disabled]).toEqual([true, true])
  fireEvent.blur(field('Description'))
  await load()
  fireEvent.blur(field('Name'))
  expect(saved).toEqual([])

  type('Name', '  ')
  expect([field('Name').value, saved]).toEqual(['lantern', []])
  type('Name', ' beacon ')
  await waitFor(() => expect(appState.projects.projects.get('p')?.name).toBe('beacon'))
  type('Description', ' ')
  expect(saved).toEqual([
    ['updateProjectMeta', 'p', { name: 'beacon' }],
    ['updateProjectMeta', 'p', { description: null }],
  ])

  // The screen is closed by a shortcut.
  fireEvent.change(field('Name'), { target: { value: 'tower' } })
  unmount()
  expect(saved.at(-1)).toEqual(['updateProjectMeta', 'p', { name: 'tower' }])
})

test('a failed save is retried', async () => {
  show()
  await load()
  answer = () => ({ success: false, error: { type: 'project-not-found', message: 'The project is not open.' } })
  type('Name', 'beacon')
  await act(async () => {})
  expect(appState.projects.projects.get('p')?.name).toBe('lantern')
  fireEvent.blur(field('Name'))
  await waitFor(() => expect(saved).toHaveLength(2))
})

test('a tag is stored once and in lower case, and removed again if it cannot be saved', async () => {
  show()
  await load()
  const add = (text: string) => {
    fireEvent.change(field('Tags'), { target: { value: text } })
    fireEvent.keyDown(field('Tags'), { key: 'Enter' })
  }
  add(' WEB ')
  add(' Offline ')
  await waitFor(() => expect(appState.sidebar.projectTagsMap.get('p')).toEqual(['web', 'offline']))
  expect(saved).toEqual([['addProjectTag', 'p', 'offline']])

  answer = () => {
    throw new Error('disk full')
  }
  fireEvent.click(screen.getByLabelText('Remove tag web'))
  await waitFor(() => expect(saved).toHaveLength(2))
  await waitFor(() => expect(screen.queryByLabelText('Remove tag web')).not.toBeNull())
  expect(appState.sidebar.projectTagsMap.get('p')).toEqual(['web', 'offline'])
})
