import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.taskModal = createModal(
  lazily(() => import('./create-task-dialog.tsx'), 'CreateTaskModal'),
  {
    position: 'steady',
  },
)
