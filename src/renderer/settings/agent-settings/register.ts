import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.customCommandModal = createModal(
  lazily(() => import('./execution-dialog.tsx'), 'CustomCommandModal'),
  { size: 'lg' },
)
