import { snapshotRegistry, viewStateCache } from '../../core/view-state/index.ts'
import { SettingsForm, type SettingsFile } from './settings-form.ts'

/** The forms of all projects whose settings were shown, with the changes that the person has not saved yet. */
const forms = new Map<string, SettingsForm>()

/** Returns the form of a project with the changes that were typed earlier, even before a restart. */
export function openForm(projectId: string, file: SettingsFile): SettingsForm {
  const known = forms.get(projectId)
  if (known) return known
  const form = new SettingsForm(file)
  forms.set(projectId, form)
  void keepChanges(form, `typed:project:${projectId}`)
  return form
}

async function keepChanges(form: SettingsForm, key: string): Promise<void> {
  const saved = await viewStateCache.find<object>(key)
  if (saved) form.restoreChanges(saved)
  snapshotRegistry.register(key, () => form.snapshot)
}
