/*
 * Shows a project's name, logo, description and tags as fields that save their own changes. The
 * card loads the data and shows either the fields or a failure with a retry. Until there is data
 * the fields are mounted empty and disabled, and they are mounted anew when loading ends, since
 * they take their starting values on mount. Texts are saved through useSavedText, while a logo
 * goes to saveMeta as soon as it is chosen.
 */
import { useQuery } from '@tanstack/react-query'
import { observer } from 'mobx-react-lite'
import { useRef, type ChangeEvent } from 'react'

import { errorMessage } from '#shared/error-message.ts'
import type { ProjectMeta } from '#shared/projects.ts'

import { rpc } from '../../core/rpc/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { FailedState, Input, SettingRow, Textarea } from '../../core/ui/index.ts'
import { ProjectAvatar } from '../../parts/project-marks/index.ts'
import { getProjectStore } from '../../stores/app-state/index.ts'
import { ProjectTags } from './project-tags.tsx'
import { saveMeta } from './save-meta.ts'
import { toSmallPicture } from './small-picture.ts'
import { useSavedText } from './use-saved-text.ts'

/** Trims a project's name. Empty names are not stored. */
const normalizeName = (name: string) => name.trim() || undefined

/**
 * Shows the logo from the project store, not from the loaded data. Without a logo the avatar falls
 * back to the initials of the name, which is the text now in the name field.
 */
const LogoButton = observer(({ projectId, name, disabled }: { projectId: string; name: string; disabled: boolean }) => {
  const chooser = useRef<HTMLInputElement>(null)

  async function choose({ target }: ChangeEvent<HTMLInputElement>): Promise<void> {
    // Has to be read before the value is cleared, because clearing it also empties the list of
    // files.
    const file = target.files?.[0]
    // Allows choosing the same file again.
    target.value = ''
    // There is no file if the choice was cancelled.
    if (!file) return
    try {
      // The picture is made small first, so a file that cannot be converted never reaches
      // saveMeta.
      await saveMeta(projectId, { logo: await toSmallPicture(file) })
    } catch (error) {
      toastFailure('Failed to read the picture', error)
    }
  }

  return (
    <>
      <button
        type="button"
        aria-label="Upload project logo"
        title="Upload project logo"
        disabled={disabled}
        onClick={() => chooser.current?.click()}
        className="shrink-0 rounded-control disabled:opacity-50"
      >
        <ProjectAvatar name={name} logo={getProjectStore(projectId)?.data?.logo} className="size-8 rounded-control" />
      </button>
      <input ref={chooser} type="file" accept="image/*" hidden onChange={event => void choose(event)} />
    </>
  )
})

/**
 * Stands in for data that is not there, so the fields can be drawn in their place. It is never
 * saved, because the fields are disabled then.
 */
const NOTHING: ProjectMeta = { name: '', description: null, tags: [] }

function Fields({ projectId, meta }: { projectId: string; meta: ProjectMeta | null | undefined }) {
  const { name, description, tags } = meta ?? NOTHING
  // True while loading (undefined) and also if the answer holds no data (null).
  const disabled = !meta
  const nameField = useSavedText(name, normalizeName, text => saveMeta(projectId, { name: text }))
  // The stored description may be null but a text field needs a string, so null is shown as '' and
  // an empty text is saved as null.
  const descriptionField = useSavedText(
    description ?? '',
    text => text.trim(),
    text => saveMeta(projectId, { description: text || null }),
  )
  return (
    <div className="divide-y *:py-3">
      <SettingRow
        wide
        title="Name"
        description="The display name for this project."
        control={
          <div className="flex items-center gap-2">
            <LogoButton projectId={projectId} name={nameField.value} disabled={disabled} />
            <Input
              placeholder="Project name"
              disabled={disabled}
              value={nameField.value}
              onValueChange={nameField.onChange}
              onBlur={nameField.onBlur}
              onKeyDown={({ key, nativeEvent, currentTarget }) => {
                // Both keys leave the field, which runs its onBlur. While an input method is
                // composing, they confirm or cancel the composed characters and must not end the
                // editing.
                if (['Enter', 'Escape'].includes(key) && !nativeEvent.isComposing) currentTarget.blur()
              }}
            />
          </div>
        }
      />
      <SettingRow
        wide
        title="Description"
        description="A short description of what this project is about."
        control={
          <Textarea
            rows={3}
            placeholder="Optional description..."
            disabled={disabled}
            value={descriptionField.value}
            onChange={({ target }) => descriptionField.onChange(target.value)}
            onBlur={descriptionField.onBlur}
          />
        }
      />
      <SettingRow
        wide
        title="Tags"
        description="Organize projects with tags. Type and press Enter to create a new tag."
        control={<ProjectTags projectId={projectId} initialTags={tags} disabled={disabled} />}
      />
    </div>
  )
}

/** The project's data in the program's own database. Each change is saved at once. */
export function ProjectMetaCard({ projectId }: { projectId: string }) {
  // staleTime keeps the query from loading again by itself, as newer data would not reach fields
  // that are already mounted.
  const meta = useQuery({
    queryKey: ['project-meta', projectId],
    queryFn: () => rpc.projects.getProjectMeta(projectId),
    // Not cached, because the fields read the data only once, when they are mounted.
    gcTime: 0,
    staleTime: Infinity,
  })
  if (meta.isError) {
    const retry = () => void meta.refetch()
    return <FailedState label="The project did not load" description={errorMessage(meta.error)} onRetry={retry} />
  }
  // The key changes from 'p:true' to 'p:false' when the data of project 'p' arrives, which mounts
  // the fields again with the real values. Without isPending in it they would keep the empty ones,
  // and without the id the texts of one project could stay on show for the next.
  return <Fields key={`${projectId}:${meta.isPending}`} projectId={projectId} meta={meta.data} />
}
