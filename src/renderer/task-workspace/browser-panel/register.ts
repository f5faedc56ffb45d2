import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../parts/task-parts/index.ts'

taskParts.sidebar.browser = lazily(() => import('./browser-panel.tsx'), 'BrowserPanel')
