import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily, views } from '../../core/views/index.ts'

const loadPage = () => import('./automations-page.tsx')

views.automations = {
  TitlebarSlot: lazily(loadPage, 'AutomationsTitlebar'),
  MainPanel: lazily(loadPage, 'AutomationsMainPanel'),
}
modalRegistry.automationModal = createModal(lazily(() => import('./automation-dialog.tsx'), 'AutomationModal'))
modalRegistry.webhookModal = createModal(
  lazily(() => import('./webhook-dialog.tsx'), 'WebhookModal'),
  { size: 'sm' },
)
