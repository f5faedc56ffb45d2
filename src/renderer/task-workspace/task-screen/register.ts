import { lazily } from '../../core/lazy/index.ts'
import { views } from '../../core/views/index.ts'
import { createTaskCommandProvider } from '../task-commands/index.ts'
import { TaskViewWrapperWithProviders } from './task-view-wrapper.tsx'

views.task = {
  WrapView: TaskViewWrapperWithProviders,
  MainPanel: lazily(() => import('./task-main-panel.tsx'), 'TaskMainPanel'),
  commandProvider: ({ projectId, taskId }) => createTaskCommandProvider(projectId, taskId),
}
