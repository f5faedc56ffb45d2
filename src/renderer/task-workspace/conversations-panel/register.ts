import { lazily } from '../../core/views/index.ts'
import { taskParts } from '../../parts/task-context/index.ts'

taskParts.main.agents = lazily(() => import('./conversations-panel.tsx'), 'ConversationsPanel')
