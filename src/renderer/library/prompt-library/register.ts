/*
 * Registers the prompt dialog, whose code is loaded on demand.
 */
import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.promptModal = createModal(lazily(() => import('./prompt-dialog.tsx'), 'PromptModal'))
