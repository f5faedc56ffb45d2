import { lazily } from '../../core/lazy/index.ts'
import { createModal, modalRegistry } from '../../core/modals/index.ts'

modalRegistry.addProjectModal = createModal(lazily(() => import('./add-project-dialog.tsx'), 'AddProjectModal'))
