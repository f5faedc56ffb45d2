import { lazily } from '../../core/views/index.ts'
import { taskParts } from '../../parts/task-context/index.ts'

taskParts.sidebar.changes = lazily(() => import('./changes-panel.tsx'), 'ChangesPanel')
