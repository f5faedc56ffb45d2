import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../task-workspace/task-parts/index.ts'

taskParts.main.monaco = lazily(() => import('./code-editor-panel.tsx'), 'CodeEditorPanel')
