/*
 * Registers the dialogs for showing a skill, creating one and adding a repository, each with code
 * that is loaded on demand.
 */
import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.skillModal = createModal(
  lazily(() => import('./skill-dialog.tsx'), 'SkillModal'),
  { size: 'lg' },
)
modalRegistry.createSkillModal = createModal(lazily(() => import('./create-skill-dialog.tsx'), 'CreateSkillModal'))
modalRegistry.addRepositoryModal = createModal(
  lazily(() => import('./add-repository-dialog.tsx'), 'AddRepositoryModal'),
  { size: 'sm' },
)
