import { lazily } from '../../core/views/index.ts'
import { taskParts } from '../../parts/task-context/index.ts'

taskParts.main.monaco = lazily(() => import('./code-editor-panel.tsx'), 'CodeEditorPanel')
