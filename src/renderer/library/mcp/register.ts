import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

modalRegistry.mcpServerModal = createModal(lazily(() => import('./mcp-dialog.tsx'), 'McpModal'))
