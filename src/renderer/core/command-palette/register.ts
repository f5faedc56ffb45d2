import { createModal, modalRegistry } from '../modals/index.ts'
import { CommandPaletteModal } from './command-palette.tsx'

modalRegistry.commandPaletteModal = createModal(CommandPaletteModal)
