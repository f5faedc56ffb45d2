export { ModalStore, modalStore } from './modal-store.ts'
export { createModal, modalRegistry, type ModalPosition, type ModalSize } from './modal-registry.ts'
export type { ModalArgs, ModalId, ModalProps } from './modals.ts'
