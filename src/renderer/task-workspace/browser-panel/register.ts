import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../task-parts/index.ts'

taskParts.sidebar.browser = lazily(() => import('./browser-panel.tsx'), 'BrowserPanel')
