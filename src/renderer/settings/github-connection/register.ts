import { lazily } from '../../core/lazy/index.ts'
import { createModal, modalRegistry } from '../../core/modals/index.ts'

modalRegistry.githubDeviceFlowModal = createModal(
  lazily(() => import('./device-flow-dialog.tsx'), 'GithubDeviceFlowModal'),
)
