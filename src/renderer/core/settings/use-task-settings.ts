import { useAppSettingsKey } from './use-app-settings-key.ts'

/** The settings for new tasks. Both are off while loading, so that nothing happens that the person has disabled. */
export function useTaskSettings() {
  const { value, isLoading, isSaving, isFieldOverridden, update, resetField } = useAppSettingsKey('tasks')
  return {
    autoGenerateName: value?.autoGenerateName ?? false,
    autoTrustWorktrees: value?.autoTrustWorktrees ?? false,
    loading: isLoading,
    saving: isSaving,
    isFieldOverridden,
    updateAutoGenerateName: (next: boolean) => update({ autoGenerateName: next }),
    updateAutoTrustWorktrees: (next: boolean) => update({ autoTrustWorktrees: next }),
    resetAutoGenerateName: () => resetField('autoGenerateName'),
    resetAutoTrustWorktrees: () => resetField('autoTrustWorktrees'),
  }
}
