import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../parts/task-parts/index.ts'

taskParts.TerminalDrawer = lazily(() => import('./terminals-panel.tsx'), 'TerminalsPanel')
