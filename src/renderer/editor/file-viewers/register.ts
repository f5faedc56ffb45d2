import { lazily } from '../../core/views/index.ts'
import { taskParts } from '../../parts/task-context/index.ts'

taskParts.main['other-file'] = lazily(() => import('./editor-main-panel.tsx'), 'EditorMainPanel')
