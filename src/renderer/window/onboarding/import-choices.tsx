import { Check } from 'lucide-react'
import type { ComponentProps } from 'react'

import type { LegacyPortPreview, LegacySource, ProjectConflict } from '#shared/legacy-port.ts'

import { cn, withVisibleMarks } from '../../core/ui/index.ts'

/** By the conflicts' keys. */
export type ConflictChoices = Record<string, LegacySource>

export function formatCount(count: number, singular: string): string {
  return `${count} ${singular}${count === 1 ? '' : 's'}`
}

function Option({ isChosen, className, ...props }: ComponentProps<'button'> & { isChosen: boolean }) {
  return (
    <button
      type="button"
      aria-pressed={isChosen}
      className={cn(
        'group flex min-w-0 items-center gap-2 rounded-control border border-border-control px-3 py-2 text-left text-small text-foreground-muted transition-colors hover:bg-hover aria-pressed:border-accent aria-pressed:inset-ring aria-pressed:inset-ring-accent',
        className,
      )}
      {...props}
    />
  )
}

interface ImportSourceSelectorProps {
  sources: LegacyPortPreview['sources']
  selected: LegacySource[]
  onToggle: (source: LegacySource) => void
}

export function ImportSourceSelector({ sources: { v0, v1Beta }, selected, onToggle }: ImportSourceSelectorProps) {
  const cards = [
    { id: 'v0', ...v0 },
    { id: 'v1-beta', ...v1Beta },
  ] as const
  return (
    <div className="grid grid-cols-2 gap-2">
      {cards.map(({ id, projects, tasks, problem }) => (
        <Option key={id} isChosen={selected.includes(id)} title={problem} onClick={() => onToggle(id)}>
          <span className="flex-1">
            <span className="block text-body font-medium text-foreground">{id}</span>
            {problem ? 'Could not be read' : `${formatCount(projects, 'project')} · ${formatCount(tasks, 'task')}`}
          </span>
          <span
            aria-hidden
            className="flex size-4 items-center justify-center rounded-chip border border-border-mark text-accent group-aria-pressed:border-accent"
          >
            <Check className="size-3 group-aria-[pressed=false]:invisible" />
          </span>
        </Option>
      ))}
    </div>
  )
}

interface ProjectConflictsProps {
  conflicts: ProjectConflict[]
  choices: ConflictChoices
  onChoose: (identityKey: string, source: LegacySource) => void
}

export function ProjectConflicts({ conflicts, choices, onChoose }: ProjectConflictsProps) {
  return (
    <section className="mt-5">
      <h2 className="font-medium">Project conflicts</h2>
      <p className="text-small text-foreground-passive">
        These projects exist in both selected versions. Choose which version to keep.
      </p>
      <ul className="mt-2 max-h-59.5 divide-y divide-border overflow-auto rounded-panel border border-border [@media(height<640px)]:max-h-none">
        {conflicts.map(({ identityKey, kind, v0, v1Beta }) => (
          <li key={v0.id} className="p-2">
            <div className="flex gap-2 px-1 pb-1.5 text-small text-foreground-passive">
              <span dir="auto" className="flex-1 truncate text-left font-medium text-foreground">
                {withVisibleMarks(v1Beta.name)}
              </span>
              {kind === 'ssh' ? 'SSH' : 'Local'}
            </div>
            <div role="group" aria-label={withVisibleMarks(v1Beta.name)} className="grid grid-cols-2 gap-2">
              {(
                [
                  ['v0', v0],
                  ['v1-beta', v1Beta],
                ] as const
              ).map(([source, { path, taskCount }]) => (
                <Option
                  key={source}
                  isChosen={choices[identityKey] === source}
                  title={path}
                  onClick={() => onChoose(identityKey, source)}
                >
                  <span className="min-w-0 flex-1">
                    <span className="block truncate">
                      <span className="font-medium text-foreground">{source}</span> · {formatCount(taskCount, 'task')}
                    </span>
                    <span className="block truncate text-caption text-foreground-passive">
                      {withVisibleMarks(path)}
                    </span>
                  </span>
                  <Check className="size-3.5 text-accent group-aria-[pressed=false]:invisible" />
                </Option>
              ))}
            </div>
          </li>
        ))}
      </ul>
    </section>
  )
}
