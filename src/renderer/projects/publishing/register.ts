import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.createPrModal = createModal(lazily(() => import('./create-pr-dialog.tsx'), 'CreatePrModal'))
modalRegistry.addRemoteModal = createModal(lazily(() => import('./add-remote-dialog.tsx'), 'AddRemoteModal'))
