import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../task-workspace/task-parts/index.ts'

taskParts.main.diff = lazily(() => import('./diff-view.tsx'), 'DiffView')
