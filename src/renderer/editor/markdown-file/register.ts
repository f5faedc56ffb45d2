import { lazily } from '../../core/views/index.ts'
import { taskParts } from '../../parts/task-context/index.ts'

taskParts.main.markdown = lazily(() => import('./markdown-editor-panel.tsx'), 'MarkdownEditorPanel')
