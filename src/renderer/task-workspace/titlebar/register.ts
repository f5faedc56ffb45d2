import { lazily } from '../../core/views/index.ts'
import { taskParts } from '../../parts/task-context/index.ts'

taskParts.Titlebar = lazily(() => import('./task-titlebar.tsx'), 'TaskTitlebar')
