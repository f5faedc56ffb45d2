import type { ReactNode } from 'react'

import { KeyboardBindingsContext } from '../shortcuts/index.ts'
import { useAppSettingsKey } from './use-app-settings-key.ts'

/** Tells everything inside which shortcuts the person has bound. */
export function KeyboardBindings({ children }: { children: ReactNode }) {
  return <KeyboardBindingsContext value={useAppSettingsKey('keyboard').value}>{children}</KeyboardBindingsContext>
}
