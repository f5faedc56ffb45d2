import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../task-workspace/task-parts/index.ts'

taskParts.sidebar.files = lazily(() => import('./file-tree.tsx'), 'EditorFileTree')
