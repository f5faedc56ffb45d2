import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../parts/task-parts/index.ts'

taskParts.main.monaco = lazily(() => import('./code-editor-panel.tsx'), 'CodeEditorPanel')
