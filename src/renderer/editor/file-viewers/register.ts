import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../parts/task-parts/index.ts'

taskParts.main['other-file'] = lazily(() => import('./editor-main-panel.tsx'), 'EditorMainPanel')
