import type { ComponentType } from 'react'

import type { ModalId, ModalProps } from './modals.ts'

export type ModalSize = 'xs' | 'sm' | 'md' | 'lg' | 'xl'
/** A "steady" dialog keeps its upper edge when its height changes. */
export type ModalPosition = 'center' | 'top' | 'steady'

interface ModalEntry<K extends ModalId> {
  component: ComponentType<ModalProps<K>>
  size: ModalSize
  position: ModalPosition
  /** The dialog waits while another one is opened from it, and then comes back with its typed text. */
  comesBack: boolean
}

/** All dialogs. A `register.ts` beside each dialog's code adds it here. */
export const modalRegistry: { [K in ModalId]?: ModalEntry<K> } = {}

export function createModal<K extends ModalId>(
  component: ComponentType<ModalProps<K>>,
  { size = 'md', position = 'center', comesBack = true }: Partial<Omit<ModalEntry<K>, 'component'>> = {},
): ModalEntry<K> {
  return { component, size, position, comesBack }
}
