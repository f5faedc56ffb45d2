import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.addProjectModal = createModal(lazily(() => import('./add-project-dialog.tsx'), 'AddProjectModal'))
