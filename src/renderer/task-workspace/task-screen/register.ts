import { lazily, preload, views } from '../../core/views/index.ts'
import { taskParts } from '../../parts/task-context/index.ts'
import { createTaskCommandProvider } from '../task-commands/index.ts'
import { TaskViewWrapperWithProviders } from './task-view-wrapper.tsx'

/**
 * Loads the title bar too, because the screen would otherwise suspend a second time. The part for agents is preloaded
 * in the background.
 */
async function loadScreen() {
  const { Titlebar, main } = taskParts
  preload(main.agents)?.catch(() => {})
  const [screen] = await Promise.all([import('./task-main-panel.tsx'), preload(Titlebar)])
  return screen
}

views.task = {
  WrapView: TaskViewWrapperWithProviders,
  MainPanel: lazily(loadScreen, 'TaskMainPanel'),
  commandProvider: ({ projectId, taskId }) => createTaskCommandProvider(projectId, taskId),
}
