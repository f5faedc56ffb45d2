import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.confirmActionModal = createModal(
  lazily(() => import('./confirm-action-dialog.tsx'), 'ConfirmActionDialog'),
  { size: 'xs' },
)
modalRegistry.conflictDialog = createModal(
  lazily(() => import('./conflict-dialog.tsx'), 'ConflictDialog'),
  { size: 'sm' },
)
