import { useAppSettingsKey } from '../../core/settings/index.ts'

/** How new tasks are begun. Both are off until the settings are read, so that nothing happens that the person switched off. */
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
