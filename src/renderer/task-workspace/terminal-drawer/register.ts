import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../task-parts/index.ts'

taskParts.TerminalDrawer = lazily(() => import('./terminals-panel.tsx'), 'TerminalsPanel')
