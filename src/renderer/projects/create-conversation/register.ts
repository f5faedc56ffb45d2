import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.createConversationModal = createModal(
  lazily(() => import('./create-conversation-dialog.tsx'), 'CreateConversationModal'),
)
