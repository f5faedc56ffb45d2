import { lazily } from '../../core/lazy/index.ts'
import { createModal, modalRegistry } from '../../core/modals/index.ts'

modalRegistry.createConversationModal = createModal(
  lazily(() => import('./create-conversation-dialog.tsx'), 'CreateConversationModal'),
)
