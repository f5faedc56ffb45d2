import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../parts/task-parts/index.ts'

taskParts.sidebar.changes = lazily(() => import('./changes-panel.tsx'), 'ChangesPanel')
