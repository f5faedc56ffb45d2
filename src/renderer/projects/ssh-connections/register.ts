import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.addSshConnModal = createModal(lazily(() => import('./ssh-connection-dialog.tsx'), 'AddSshConnModal'))
modalRegistry.changeProjectConnectionModal = createModal(
  lazily(() => import('./change-connection-dialog.tsx'), 'ChangeProjectConnectionModal'),
  { size: 'sm' },
)
