import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.commandPaletteModal = createModal(
  lazily(() => import('./command-palette.tsx'), 'CommandPaletteModal'),
  // The palette only leads to other dialogs and views, so it does not come back after them.
  { comesBack: false },
)
