import { ListFilter } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import type { ReactNode } from 'react'

import type { SkillSource } from '#shared/skills.ts'

import {
  cn,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuGroup,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
  IconButton,
} from '../../core/ui/index.ts'
import { listProjects } from '../sync-targets/index.ts'

export const ALL = 'all'

/** The ids of a source and a project, or "all". */
export interface SkillFilter {
  source: string
  project: string
}

interface FilterMenuProps {
  sources: SkillSource[]
  filter: SkillFilter
  onChange: (change: Partial<SkillFilter>) => void
}

function FilterMenu({ label, filter, children }: { label: string; filter: SkillFilter; children: ReactNode }) {
  const isSet = filter.source !== ALL || filter.project !== ALL
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        render={
          <IconButton label={label}>
            <ListFilter className={cn(isSet && 'text-foreground')} />
          </IconButton>
        }
      />
      <DropdownMenuContent align="end" className="w-52">
        {children}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/** Filters the installed skills. */
export const InstalledFilter = observer(({ sources, filter, onChange }: FilterMenuProps) => {
  const projects = listProjects()
  return (
    <FilterMenu label="Filter" filter={filter}>
      <FilterSubmenu
        label="Sources"
        all="All sources"
        options={sources.map(({ id, displayName }) => ({ id, name: displayName }))}
        value={filter.source}
        onChange={source => onChange({ source })}
      />
      {projects.length > 0 && (
        <FilterSubmenu
          label="Project"
          all="All projects"
          options={projects}
          value={filter.project}
          onChange={project => onChange({ project })}
        />
      )}
    </FilterMenu>
  )
})

interface FilterSubmenuProps {
  label: string
  /** The name of the choice without a filter. */
  all: string
  options: { id: string; name: string }[]
  value: string
  onChange: (id: string) => void
}

function FilterSubmenu({ label, all, options, value, onChange }: FilterSubmenuProps) {
  const chosen = options.find(({ id }) => id === value)
  return (
    <DropdownMenuSub>
      <DropdownMenuSubTrigger>
        {label}
        {chosen && <span className="ml-auto truncate text-small text-foreground-passive">{chosen.name}</span>}
      </DropdownMenuSubTrigger>
      <DropdownMenuSubContent className="max-w-72 min-w-40">
        <DropdownMenuRadioGroup value={value} onValueChange={onChange}>
          <DropdownMenuRadioItem value={ALL} closeOnClick>
            {all}
          </DropdownMenuRadioItem>
          <DropdownMenuSeparator />
          {options.map(({ id, name }) => (
            <DropdownMenuRadioItem key={id} value={id} closeOnClick>
              {name}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuSubContent>
    </DropdownMenuSub>
  )
}

/** Filters the offered skills by their repository, and removes repositories. */
export function LibraryFilter({
  sources,
  filter,
  onChange,
  onRemove,
}: FilterMenuProps & { onRemove: (sourceId: string) => void }) {
  const added = sources.filter(({ isDefault }) => !isDefault)
  return (
    <FilterMenu label="Filter by repository" filter={filter}>
      <DropdownMenuRadioGroup value={filter.source} onValueChange={(source: string) => onChange({ source })}>
        <DropdownMenuLabel>Filter by source</DropdownMenuLabel>
        <DropdownMenuRadioItem value={ALL} closeOnClick>
          All
        </DropdownMenuRadioItem>
        {sources.map(({ id, displayName }) => (
          <DropdownMenuRadioItem key={id} value={id} closeOnClick>
            {displayName}
          </DropdownMenuRadioItem>
        ))}
      </DropdownMenuRadioGroup>
      {added.length > 0 && (
        <>
          <DropdownMenuSeparator />
          <DropdownMenuGroup>
            <DropdownMenuLabel>Manage repositories</DropdownMenuLabel>
            {added.map(({ id, displayName }) => (
              <DropdownMenuItem key={id} variant="destructive" onClick={() => onRemove(id)}>
                {`Remove ${displayName}`}
              </DropdownMenuItem>
            ))}
          </DropdownMenuGroup>
        </>
      )}
    </FilterMenu>
  )
}
