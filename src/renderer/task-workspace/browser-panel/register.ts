import { lazily } from '../../core/views/index.ts'
import { taskParts } from '../../parts/task-context/index.ts'

taskParts.sidebar.browser = lazily(() => import('./browser-panel.tsx'), 'BrowserPanel')
