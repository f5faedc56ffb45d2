import { FEEDBACK_URL } from '../../core/maker/index.ts'
import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { lazily } from '../../core/views/index.ts'

if (FEEDBACK_URL) {
  modalRegistry.feedbackModal = createModal(lazily(() => import('./feedback-dialog.tsx'), 'FeedbackModal'))
}
