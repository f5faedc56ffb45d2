import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../parts/task-parts/index.ts'

taskParts.main.agents = lazily(() => import('./conversations-panel.tsx'), 'ConversationsPanel')
