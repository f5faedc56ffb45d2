import { ChevronsDownUp, ChevronsUpDown, ListFilter } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useEffect } from 'react'

import { rpc } from '../../core/rpc/index.ts'
import {
  cn,
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuGroup,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  IconButton,
} from '../../core/ui/index.ts'
import { appState } from '../../stores/app-state/index.ts'
import type { TaskSortBy } from '../../stores/sidebar/index.ts'
import { SidebarItemMiniButton, TagDot } from './sidebar-parts.tsx'

/** Loads the tags once. Later changes are reported by the project's page. */
function useProjectTags(): void {
  const { sidebar } = appState
  useEffect(() => {
    // If this fails, there is no filter.
    rpc.projects.getAllProjectTags().then(sidebar.setProjectTagsMap, () => {})
  }, [sidebar])
}

export const ProjectsGroupLabel = observer(() => {
  const { sidebar } = appState
  const { orderedProjects, expandedProjectIds } = sidebar
  const areAllExpanded = orderedProjects.length > 0 && orderedProjects.every(({ id }) => expandedProjectIds.has(id))
  return (
    <div className="group/label flex h-10 shrink-0 items-end px-3 pb-1 pl-4 text-small leading-6 text-foreground-passive">
      <h2 id="sidebar-projects" className="flex-1 font-normal">
        Projects
      </h2>
      <SidebarItemMiniButton
        label={areAllExpanded ? 'Collapse all projects' : 'Expand all projects'}
        className="opacity-0 group-hover/label:opacity-100 focus-visible:opacity-100 finger:opacity-100"
        onClick={areAllExpanded ? sidebar.collapseAllProjects : sidebar.expandAllProjects}
      >
        {areAllExpanded ? <ChevronsDownUp /> : <ChevronsUpDown />}
      </SidebarItemMiniButton>
      <ListMenu />
    </div>
  )
})

const ListMenu = observer(() => {
  const { sidebar } = appState
  const { taskSortBy, tags, activeTagFilters } = sidebar
  useProjectTags()
  const isFiltered = activeTagFilters.size > 0
  const areAllActive = tags.every(tag => activeTagFilters.has(tag))
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        render={
          <IconButton
            label="Sort and filter"
            size="icon-xs"
            className={cn(isFiltered && 'bg-accent-soft text-accent hover:text-accent')}
          >
            <ListFilter className="size-3.5" />
          </IconButton>
        }
      />
      <DropdownMenuContent align="end" className="w-auto min-w-44">
        <DropdownMenuRadioGroup value={taskSortBy}>
          <DropdownMenuLabel>Sort by</DropdownMenuLabel>
          <SortItem value="created-at" label="Created at" />
          <SortItem value="updated-at" label="Last used" />
        </DropdownMenuRadioGroup>
        {tags.length > 0 && (
          <>
            <DropdownMenuSeparator />
            <DropdownMenuGroup>
              <DropdownMenuLabel>Filter by tag</DropdownMenuLabel>
              <DropdownMenuCheckboxItem
                checked={areAllActive}
                onCheckedChange={() => (areAllActive ? sidebar.clearTagFilters() : sidebar.selectAllTags(tags))}
              >
                {areAllActive ? 'Deselect all' : 'Select all'}
              </DropdownMenuCheckboxItem>
              <DropdownMenuSeparator />
              {tags.map(tag => (
                <DropdownMenuCheckboxItem
                  key={tag}
                  checked={activeTagFilters.has(tag)}
                  onCheckedChange={() => sidebar.toggleTagFilter(tag)}
                >
                  <TagDot tag={tag} /> {tag}
                </DropdownMenuCheckboxItem>
              ))}
            </DropdownMenuGroup>
            {isFiltered && (
              <>
                <DropdownMenuSeparator />
                <DropdownMenuItem onClick={sidebar.clearTagFilters}>Clear filter</DropdownMenuItem>
              </>
            )}
          </>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  )
})

/** A click on the current sort order also has an effect: it discards the manual order. */
function SortItem({ value, label }: { value: TaskSortBy; label: string }) {
  return (
    <DropdownMenuRadioItem value={value} closeOnClick onClick={() => appState.sidebar.applySort(value)}>
      {label}
    </DropdownMenuRadioItem>
  )
}
