import { useQuery } from '@tanstack/react-query'
import { useRef, useState } from 'react'

import type { SkillRecord } from '#shared/skills.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { Badge, Button, EmptyState, FailedState, Tabs, TabsList, TabsPanel, TabsTab } from '../../core/ui/index.ts'
import { PageHeader } from '../../parts/page/index.ts'
import { CreateButton, ItemSkeleton, ListSearch, RefreshButton } from '../item-list/index.ts'
import { useRefreshCatalog, useSkillChanges } from './skill-changes.ts'
import { ALL, InstalledFilter, LibraryFilter, type SkillFilter } from './skill-filters.tsx'
import { InstalledSkills, OfferedSkills } from './skill-lists.tsx'
import { catalogQuery, sourcesQuery } from './skill-queries.ts'
import { useSkillSelection } from './use-skill-selection.ts'

type SkillTab = 'installed' | 'library'

function matches({ id, displayName, description }: SkillRecord, search: string): boolean {
  return [displayName, description, id].some(text => text.toLowerCase().includes(search))
}

const createSkill = () => showModal('createSkillModal', {})
const openSkill = ({ id }: SkillRecord) => showModal('skillModal', { skillId: id })

/** The skills on this machine, and those that repositories offer. */
export function SkillsView() {
  const { data: skills = [], error, isPending, isSuccess, refetch } = useQuery(catalogQuery)
  const { data: sources = [] } = useQuery(sourcesQuery)
  const { refresh, isRefreshing } = useRefreshCatalog()
  const { removeSource } = useSkillChanges()
  const selection = useSkillSelection()
  const [tab, setTab] = useState<SkillTab>('installed')
  const libraryTab = useRef<HTMLElement>(null)
  const [search, setSearch] = useState('')
  const [filter, setFilter] = useState<SkillFilter>({ source: ALL, project: ALL })
  const changeFilter = (change: Partial<SkillFilter>) => setFilter(before => ({ ...before, ...change }))

  const words = search.trim().toLowerCase()
  const found = skills.filter(
    skill => matches(skill, words) && (filter.source === ALL || skill.source === filter.source),
  )
  const installed = found.filter(
    skill => skill.installed && (filter.project === ALL || skill.projectIds?.includes(filter.project)),
  )
  // The catalog keeps the skills of a removed repository until it is refreshed.
  const isOffered = ({ source }: SkillRecord) => sources.length === 0 || sources.some(({ id }) => id === source)
  const offered = found.filter(skill => !skill.installed && isOffered(skill))
  const isFiltered = filter.source !== ALL || filter.project !== ALL

  const remove = async (sourceId: string) => {
    if ((await removeSource(sourceId)) && filter.source === sourceId) changeFilter({ source: ALL })
  }

  /** What is shown instead of a list. */
  const substitute = () => {
    if (isPending) return <ItemSkeleton hasPicture />
    if (!isSuccess && skills.length === 0) {
      return <FailedState label="Failed to load catalog" description={error?.message} onRetry={() => void refetch()} />
    }
    if ((tab === 'installed' ? installed : offered).length > 0) return undefined
    if (words) return <EmptyState label="No skills match your search." />
    if (tab === 'library') return <EmptyState label="No skills available in this source." />
    if (isFiltered) return <EmptyState label="No installed skills match the filter." />
    return (
      <EmptyState
        label="No skills installed yet."
        action={
          <div className="flex flex-wrap justify-center gap-2">
            <Button
              variant="outline"
              size="sm"
              onClick={() => {
                setTab('library')
                // Another Enter must not install the first skill.
                libraryTab.current?.focus()
              }}
            >
              Browse Library
            </Button>
            <Button variant="outline" size="sm" onClick={createSkill}>
              Create New Skill
            </Button>
          </div>
        }
      />
    )
  }
  return (
    <>
      <PageHeader title="Skills" description="Extend your agents with reusable skill modules" />
      <Tabs
        value={tab}
        onValueChange={(next: SkillTab) => setTab(next)}
        className="flex min-h-0 flex-1 flex-col @min-[720px]:-mt-2"
      >
        <div className="mb-1 flex shrink-0 items-center gap-1 border-b @min-[600px]:gap-2">
          <TabsList aria-label="Skills" className="mr-auto gap-3 @min-[600px]:gap-5">
            <TabsTab value="installed">
              Installed
              {installed.length > 0 && <Badge variant="secondary">{installed.length}</Badge>}
            </TabsTab>
            <TabsTab ref={libraryTab} value="library">
              Library
            </TabsTab>
          </TabsList>
          <div className="ml-2 min-w-24 flex-[0_1_240px]">
            <ListSearch search={search} onSearch={setSearch} placeholder="Search skills..." className="h-7" />
          </div>
          {tab === 'installed' ? (
            <InstalledFilter sources={sources} filter={filter} onChange={changeFilter} />
          ) : (
            <LibraryFilter
              sources={sources}
              filter={filter}
              onChange={changeFilter}
              onRemove={sourceId => void remove(sourceId)}
            />
          )}
          <RefreshButton label="Refresh catalog" isRefreshing={isRefreshing} onClick={refresh} />
          {tab === 'installed' ? (
            <CreateButton size="sm" label="New Skill" onClick={createSkill} />
          ) : (
            <CreateButton size="sm" label="New Repository" onClick={() => showModal('addRepositoryModal', {})} />
          )}
        </div>
        <TabsPanel value="installed">
          {substitute() ?? (
            <InstalledSkills skills={installed} sources={sources} isFiltered={isFiltered} onOpen={openSkill} />
          )}
        </TabsPanel>
        <TabsPanel value="library">
          {substitute() ?? (
            <OfferedSkills skills={offered} sources={sources} selection={selection} onOpen={openSkill} />
          )}
        </TabsPanel>
      </Tabs>
    </>
  )
}
