import type { ComponentType } from 'react'

import type { ModalId, ModalProps } from './modals.ts'

export type ModalSize = 'xs' | 'sm' | 'md' | 'lg' | 'xl'
export type ModalPosition = 'center' | 'top'

interface ModalEntry<K extends ModalId> {
  component: ComponentType<ModalProps<K>>
  size: ModalSize
  position: ModalPosition
}

/** The dialogs that there are. Each is put here by a `register.ts` beside its own code. */
export const modalRegistry: { [K in ModalId]?: ModalEntry<K> } = {}

export function createModal<K extends ModalId>(
  component: ComponentType<ModalProps<K>>,
  { size = 'md', position = 'center' }: { size?: ModalSize; position?: ModalPosition } = {},
): ModalEntry<K> {
  return { component, size, position }
}
