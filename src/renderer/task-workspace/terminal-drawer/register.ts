import { lazily } from '../../core/views/index.ts'
import { taskParts } from '../../parts/task-context/index.ts'

taskParts.TerminalDrawer = lazily(() => import('./terminals-panel.tsx'), 'TerminalsPanel')
