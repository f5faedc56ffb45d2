import { lazily } from '../../core/views/index.ts'
import { taskParts } from '../../parts/task-context/index.ts'

taskParts.sidebar.files = lazily(() => import('./file-tree.tsx'), 'EditorFileTree')
