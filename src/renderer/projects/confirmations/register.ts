import { lazily } from '../../core/lazy/index.ts'
import { createModal, modalRegistry } from '../../core/modals/index.ts'

modalRegistry.confirmActionModal = createModal(
  lazily(() => import('./confirm-action-dialog.tsx'), 'ConfirmActionDialog'),
  { size: 'xs' },
)
modalRegistry.conflictDialog = createModal(
  lazily(() => import('./conflict-dialog.tsx'), 'ConflictDialog'),
  { size: 'sm' },
)
