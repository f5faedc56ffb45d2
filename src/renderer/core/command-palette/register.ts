import { lazily } from '../lazy/index.ts'
import { createModal, modalRegistry } from '../modals/index.ts'

modalRegistry.commandPaletteModal = createModal(
  lazily(() => import('./command-palette.tsx'), 'CommandPaletteModal'),
  // The palette only leads to other dialogs and views, so it does not come back after them.
  { comesBack: false },
)
