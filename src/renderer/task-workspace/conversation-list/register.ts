import { lazily } from '../../core/lazy/index.ts'
import { taskParts } from '../../parts/task-parts/index.ts'

taskParts.sidebar.conversations = lazily(() => import('./conversation-list.tsx'), 'SidebarConversationsList')
