import { Check, Undo2 } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useEffect, useState } from 'react'

import { rpc } from '../../core/rpc/index.ts'
import { useWorkMode } from '../../core/settings/index.ts'
import { ConfirmButton, FailedState, IconButton, ListSkeleton, Spinner } from '../../core/ui/index.ts'
import { getProjectSettingsStore } from '../../stores/app-state/index.ts'
import { workspaceRegistry } from '../../stores/workspaces/index.ts'
import { ProjectMetaCard } from '../project-meta/index.ts'
import { AdvancedOptions } from './advanced-options.tsx'
import { openForm } from './kept-forms.ts'
import type { SettingsForm } from './settings-form.ts'

function findForm(projectId: string): SettingsForm {
  return openForm(projectId, {
    read: () => rpc.projects.getValidSettings(projectId),
    async write(settings) {
      const store = getProjectSettingsStore(projectId)
      return store
        ? store.save(settings)
        : { success: false, error: { type: 'project-not-found', message: 'The project is not open.' } }
    },
  })
}

/** All settings of a project, from the program's database and from the project's configuration file. */
export const SettingsPanel = observer(({ projectId }: { projectId: string }) => {
  const isDev = useWorkMode().workMode === 'dev'
  const [form] = useState(() => findForm(projectId))
  useEffect(() => void form.load(), [form])
  const { isDirty, isSaving, isSaved, saveError } = form
  const save = async () => {
    // Live tasks then show the new scripts at once.
    if (await form.save()) workspaceRegistry.reloadLifecycleScripts(projectId)
  }
  return (
    <>
      <header className="flex shrink-0 items-start gap-2 border-b pb-5">
        <div className="min-w-0 flex-1">
          <h1 className="text-page font-medium">Project Settings</h1>
          <p className="text-foreground-muted">Configure this project&apos;s behavior and defaults.</p>
          {saveError && (
            <p role="alert" className="mt-1 wrap-anywhere text-destructive">
              {saveError.message}
            </p>
          )}
        </div>
        {isDev && (
          <>
            <IconButton label="Discard changes" disabled={!isDirty || isSaving} onClick={form.discard}>
              <Undo2 />
            </IconButton>
            <ConfirmButton disabled={!isDirty || isSaving} onClick={() => void save()}>
              {isSaving && <Spinner size="sm" />}
              {isSaved && !isSaving && <Check />}
              {isSaving ? 'Saving…' : isSaved ? 'Saved' : 'Save'}
            </ConfirmButton>
          </>
        )}
      </header>
      {/* Slightly wider than its content, so that focus rings are not cut off. */}
      <div className="-mx-2 min-h-0 flex-1 scrollbar-none divide-y overflow-y-auto px-2 pb-8">
        <ProjectMetaCard projectId={projectId} />
        {isDev && <FileSettings projectId={projectId} form={form} />}
      </div>
    </>
  )
})

const FileSettings = observer(({ projectId, form }: { projectId: string; form: SettingsForm }) => {
  if (form.values) return <AdvancedOptions projectId={projectId} form={form} values={form.values} />
  if (form.loadError === undefined) return <ListSkeleton rows={5} rowClassName="h-14" />
  return (
    <FailedState
      label="The settings in .tolvan.json can't be read"
      description={form.loadError}
      className="h-auto wrap-anywhere"
      onRetry={() => void form.load()}
    />
  )
})
