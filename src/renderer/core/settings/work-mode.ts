import type { AppSettings } from '#shared/settings.ts'

import { useAppSettingsKey } from './use-app-settings-key.ts'

export type WorkMode = AppSettings['interface']['workMode']

/** Whether the person works with git and branches, or wants to see as little of them as possible. */
export function useWorkMode(): { workMode: WorkMode; isLoading: boolean; setWorkMode: (workMode: WorkMode) => void } {
  const { value, isLoading, update } = useAppSettingsKey('interface')
  return { workMode: value?.workMode ?? 'dev', isLoading, setWorkMode: workMode => update({ workMode }) }
}
