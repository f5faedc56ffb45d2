import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../task-workspace/task-parts/index.ts'

taskParts.main.markdown = lazily(() => import('./markdown-editor-panel.tsx'), 'MarkdownEditorPanel')
