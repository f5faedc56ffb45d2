import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.integrationsModal = createModal(
  lazily(() => import('./integrations-dialog.tsx'), 'IntegrationsModal'),
  { size: 'lg' },
)
modalRegistry.integrationSetupModal = createModal(lazily(() => import('./setup-dialog.tsx'), 'IntegrationSetupModal'))
