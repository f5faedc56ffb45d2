import type { ComponentType } from 'react'

import type { ModalId, ModalProps } from './modals.ts'

export type ModalSize = 'xs' | 'sm' | 'md' | 'lg' | 'xl'
export type ModalPosition = 'center' | 'top'

interface ModalEntry<K extends ModalId> {
  component: ComponentType<ModalProps<K>>
  size: ModalSize
  position: ModalPosition
  /** Waits below a dialog that is opened while it is open, and comes back with what was typed. */
  comesBack: boolean
}

/** The dialogs that there are. Each is put here by a `register.ts` beside its own code. */
export const modalRegistry: { [K in ModalId]?: ModalEntry<K> } = {}

export function createModal<K extends ModalId>(
  component: ComponentType<ModalProps<K>>,
  { size = 'md', position = 'center', comesBack = true }: Partial<Omit<ModalEntry<K>, 'component'>> = {},
): ModalEntry<K> {
  return { component, size, position, comesBack }
}
