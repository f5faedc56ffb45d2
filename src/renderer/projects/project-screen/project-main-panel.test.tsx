import { fireEvent, render, screen } from '@testing-library/react'
import { runInAction } from 'mobx'
import { expect, test } from 'vitest'

import type { SshProject } from '#shared/projects.ts'

import { navigation } from '../../core/navigation/index.ts'
import { testProject } from '../../core/rpc/test-records.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { appState } from '../../stores/app-state/index.ts'
import { createUnmountedProject } from '../../stores/projects/project-store.ts'
import { ProjectMainPanel } from './project-main-panel.tsx'

test('the new path of a moved project is not offered for another one', () => {
  connectMainProcess()
  for (const id of ['a', 'b']) {
    const data: SshProject = { ...testProject(id), type: 'ssh', connectionId: 'host' }
    const project = createUnmountedProject(data)
    runInAction(() => {
      project.fail({ type: 'path-not-found', path: data.path, message: 'It is gone' })
      appState.projects.projects.set(id, project)
    })
  }
  const show = (projectId: string) => {
    navigation.navigate('project', { projectId })
    return <ProjectMainPanel />
  }
  const { rerender } = render(show('a'))
  fireEvent.click(screen.getByRole('button', { name: 'Relocate' }))
  fireEvent.change(screen.getByRole('combobox'), { target: { value: '/moved/a' } })
  rerender(show('b'))
  screen.getByText('/work/b')
  expect(screen.queryByRole('combobox')).toBeNull()
})
