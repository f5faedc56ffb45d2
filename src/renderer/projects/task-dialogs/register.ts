/*
 * Enters the dialogs for renaming, saving and copying in the modal registry as a side effect of
 * being imported. Each component's module is loaded through a dynamic import, apart from this one.
 */
import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.renameTaskModal = createModal(
  lazily(() => import('./rename-task-dialog.tsx'), 'RenameTaskModal'),
  { size: 'xs' },
)
modalRegistry.saveSnapshotModal = createModal(
  lazily(() => import('./save-snapshot-dialog.tsx'), 'SaveSnapshotModal'),
  { size: 'xs' },
)
modalRegistry.copyToProjectModal = createModal(
  lazily(() => import('./copy-to-project-dialog.tsx'), 'CopyToProjectModal'),
  { size: 'sm' },
)
