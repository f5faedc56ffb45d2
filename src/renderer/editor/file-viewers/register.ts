import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../task-workspace/task-parts/index.ts'

taskParts.main['other-file'] = lazily(() => import('./editor-main-panel.tsx'), 'EditorMainPanel')
