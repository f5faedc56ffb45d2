import type { ReactNode } from 'react'

import { KeyboardBindingsContext } from '../shortcuts/index.ts'
import { useAppSettingsKey } from './use-app-settings-key.ts'

/** Provides the person's keyboard shortcuts to all components inside. */
export function KeyboardBindings({ children }: { children: ReactNode }) {
  return <KeyboardBindingsContext value={useAppSettingsKey('keyboard').value}>{children}</KeyboardBindingsContext>
}
