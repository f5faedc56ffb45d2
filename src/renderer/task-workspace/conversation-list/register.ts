import { lazily } from '../../core/views/index.ts'
import { taskParts } from '../../parts/task-context/index.ts'

taskParts.sidebar.conversations = lazily(() => import('./conversation-list.tsx'), 'SidebarConversationsList')
