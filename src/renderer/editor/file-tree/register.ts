import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../parts/task-parts/index.ts'

taskParts.sidebar.files = lazily(() => import('./file-tree.tsx'), 'EditorFileTree')
