import { fireEvent, renderHook } from '@testing-library/react'
import type { DragEvent } from 'react'
import { expect, test, vi } from 'vitest'

import { err } from '#shared/result.ts'

import { navigation } from '../../core/navigation/index.ts'
import { testProject } from '../../core/rpc/test-records.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { toastManager } from '../../core/toast/toast.ts'
import { useSidebarDrop } from './use-sidebar-drop.ts'

/** Folders in a repository each, such as "mono/packages". */
function drop(...folders: string[]) {
  const main = connectMainProcess({
    'projects.getLocalProjectPathStatus': path => ({
      isDirectory: true,
      isGitRepo: true,
      rootPath: path.slice(0, path.lastIndexOf('/')),
    }),
    'projects.createLocalProject': ({ id, ...project }) => testProject(id!, project),
    'projects.openProject': () => err({ type: 'error', message: 'It stays closed here' }),
    'tasks.getTasks': () => [],
  })
  Object.assign(window.tolvan, { getPathForFile: async ({ name }: File) => `/work/${name}` })
  const { release } = main.hold('projects.createLocalProject')
  const { result } = renderHook(useSidebarDrop)
  const dataTransfer = { types: ['Files'], files: folders.map(name => new File([], name)) }
  result.current.onDrop({ preventDefault: () => {}, dataTransfer } as unknown as DragEvent)
  return { main, release }
}

test('a dropped folder stands for its repository, whose name the project gets', async () => {
  const { main, release } = drop('mono/packages')
  await vi.waitFor(() => expect(main.asked('projects.createLocalProject')).toHaveLength(1))
  expect(main.asked('projects.createLocalProject')[0]![0]).toMatchObject({ name: 'mono', path: '/work/mono' })
  release()
  const [{ id }] = main.asked('projects.createLocalProject')[0]!
  await vi.waitFor(() => expect(navigation.place.projectId).toBe(id))
})

test('nobody who has gone on with something else is led to a dropped folder', async () => {
  navigation.navigate('home')
  const toasts = vi.spyOn(toastManager, 'add')
  const { release } = drop('one/a', 'two/b')
  fireEvent.keyDown(document.body, { key: 'x' })
  release()
  await vi.waitFor(() => expect(toasts).toHaveBeenCalledWith(expect.objectContaining({ title: 'Projects added' })))
  expect(navigation.currentViewId).toBe('home')
})
