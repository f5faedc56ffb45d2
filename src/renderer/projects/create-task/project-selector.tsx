import { ChevronDown, Folder } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import type { ReactElement } from 'react'

import { Button, ComboboxPopover } from '../../core/ui/index.ts'
import { appState } from '../../stores/app-state/index.ts'
import { isMountedProject } from '../../stores/projects/index.ts'

interface ProjectSelectorProps {
  value: string | undefined
  onChange: (projectId: string) => void
  trigger?: ReactElement
}

/** Picks one of the open projects. */
export const ProjectSelector = observer(({ value, onChange, trigger }: ProjectSelectorProps) => {
  const options = [...appState.projects.projects.values()]
    .filter(isMountedProject)
    .map(project => ({ value: project.id, label: appState.projects.labelOf(project) }))
  const selected = options.find(option => option.value === value) ?? null
  return (
    <ComboboxPopover
      trigger={
        trigger ?? (
          <Button
            variant="ghost"
            size="xs"
            className="-ml-2 min-w-0 shrink"
            aria-label={`Project: ${selected?.label ?? 'none'}`}
          >
            <Folder />
            <span dir="auto" className="truncate">
              {selected?.label ?? 'Select a project'}
            </span>
            <ChevronDown />
          </Button>
        )
      }
      items={options}
      value={selected}
      onValueChange={option => onChange(option.value)}
      placeholder="Search projects..."
    />
  )
})
