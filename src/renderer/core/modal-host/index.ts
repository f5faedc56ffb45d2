export { AnimatedHeight, ModalLayout } from './modal-layout.tsx'
export { ModalRenderer } from './modal-renderer.tsx'
export { showModal, useCloseGuard, useShowModal } from './show-modal.ts'
