import { Toast } from '@base-ui/react/toast'
import type { ReactNode } from 'react'

import { errorMessage } from '#shared/error-message.ts'

import { modalStore } from '../modals/index.ts'

/** Errors stay longer, because there is more to read and often something to do. */
const TIMEOUT_MS = { default: 5000, destructive: 10_000 }
/** A longer text is the output of a program, such as a hook. Nobody has read it by then, so it stays. */
const MAX_TIMED_LENGTH = 300

export interface ToastOptions {
  title: ReactNode
  description?: ReactNode
  variant?: 'default' | 'destructive'
  action?: { label: string; onClick: () => void }
  /** Stays until the person or the caller closes it. */
  isLasting?: boolean
  onClose?: () => void
}

export interface ToastData {
  isOutput: boolean
  /** The arguments of the dialog that was open when it appeared. */
  dialog: object | null
}

/** Independent of React, so that stores can show toasts too. */
export const toastManager = Toast.createToastManager<ToastData>()

/** Toasts from before the window could show any, which the manager has missed. Undefined afterwards. */
let early: Map<string, Parameters<typeof toastManager.add>[0]> | undefined = new Map()

export function showEarlyToasts(): void {
  for (const options of early?.values() ?? []) toastManager.add(options)
  early = undefined
}

/** Returns a function that closes the toast. */
export function toast({ description, variant = 'default', action, isLasting, ...more }: ToastOptions): () => void {
  const isOutput = typeof description === 'string' && description.length > MAX_TIMED_LENGTH
  const id = crypto.randomUUID()
  const close = () => {
    early?.delete(id)
    toastManager.close(id)
  }
  const options = {
    ...more,
    id,
    description,
    type: variant,
    timeout: isLasting || isOutput ? 0 : TIMEOUT_MS[variant],
    data: { isOutput, dialog: modalStore.topArgs },
    actionProps: action && {
      children: action.label,
      onClick: () => {
        close()
        action.onClick()
      },
    },
  }
  early?.set(id, options)
  toastManager.add(options)
  return close
}

/** Shows an error toast: `toastFailure('Failed to rename the task', error)`. */
export function toastFailure(title: string, error: unknown): void {
  toast({ title, description: errorMessage(error), variant: 'destructive' })
}
