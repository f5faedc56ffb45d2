import { lazily } from '../lazy/index.ts'
import { createModal, modalRegistry } from '../modals/index.ts'

modalRegistry.commandPaletteModal = createModal(
  lazily(() => import('./command-palette.tsx'), 'CommandPaletteModal'),
  // It leads elsewhere.
  { comesBack: false },
)
