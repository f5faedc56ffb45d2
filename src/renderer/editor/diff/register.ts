import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../parts/task-parts/index.ts'

taskParts.main.diff = lazily(() => import('./diff-view.tsx'), 'DiffView')
