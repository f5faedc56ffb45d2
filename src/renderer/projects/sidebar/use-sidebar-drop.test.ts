import { renderHook } from '@testing-library/react'
import type { DragEvent } from 'react'
import { expect, test, vi } from 'vitest'

import { err } from '#shared/result.ts'

import { testProject } from '../../core/rpc/test-records.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { useSidebarDrop } from './use-sidebar-drop.ts'

test('a dropped folder stands for its repository, whose name the project gets', async () => {
  const main = connectMainProcess({
    'projects.getLocalProjectPathStatus': () => ({ isDirectory: true, isGitRepo: true, rootPath: '/work/mono' }),
    'projects.createLocalProject': ({ id, ...project }) => testProject(id!, project),
    'projects.openProject': () => err({ type: 'error', message: 'It stays closed here' }),
    'tasks.getTasks': () => [],
  })
  Object.assign(window.tolvan, { getPathForFile: async () => '/work/mono/packages' })
  const { result } = renderHook(useSidebarDrop)
  const dataTransfer = { types: ['Files'], files: [new File([], 'packages')] }
  result.current.onDrop({ preventDefault: () => {}, dataTransfer } as unknown as DragEvent)
  await vi.waitFor(() => expect(main.asked('projects.createLocalProject')).toHaveLength(1))
  expect(main.asked('projects.createLocalProject')[0]![0]).toMatchObject({ name: 'mono', path: '/work/mono' })
})
