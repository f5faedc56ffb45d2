import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../parts/task-parts/index.ts'

taskParts.Titlebar = lazily(() => import('./task-titlebar.tsx'), 'TaskTitlebar')
