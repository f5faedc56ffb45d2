import { lazily } from '../../core/views/index.ts'
import { taskParts } from '../../parts/task-context/index.ts'

taskParts.main.diff = lazily(() => import('./diff-view.tsx'), 'DiffView')
