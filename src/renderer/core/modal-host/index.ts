export { ModalLayout } from './modal-layout.tsx'
export { ModalRenderer } from './modal-renderer.tsx'
export { useSubmission } from './use-submission.ts'
export { showModal, useCloseGuard, useShowModal } from './show-modal.ts'
