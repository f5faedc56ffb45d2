import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../parts/task-parts/index.ts'

taskParts.main.markdown = lazily(() => import('./markdown-editor-panel.tsx'), 'MarkdownEditorPanel')
