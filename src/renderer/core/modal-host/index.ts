export { AnimatedHeight, ModalLayout } from './modal-layout.tsx'
export { ModalRenderer } from './modal-renderer.tsx'
export { showModal, showModalAbove, useCloseGuard, useShowModal } from './show-modal.ts'
