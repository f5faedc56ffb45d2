import { lazily } from '../../core/lazy/index.ts'
import { createModal, modalRegistry } from '../../core/modals/index.ts'

modalRegistry.taskModal = createModal(lazily(() => import('./create-task-dialog.tsx'), 'CreateTaskModal'))
