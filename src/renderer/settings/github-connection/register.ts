import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.githubDeviceFlowModal = createModal(
  lazily(() => import('./device-flow-dialog.tsx'), 'GithubDeviceFlowModal'),
)
