import { Plus } from 'lucide-react'
import { useState } from 'react'

import type { Automation } from '#shared/automations.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { Button, EmptyState } from '../../core/ui/index.ts'
import { PageHeader } from '../../parts/page/index.ts'
import { CreateButton, ItemList, ItemSkeleton, ListFilter, ListTools, SortByName } from '../item-list/index.ts'
import { AutomationRow } from './automation-row.tsx'
import { LoadFailure } from './load-failure.tsx'
import { useAutomations } from './use-automations.ts'

const STATUSES = [
  { value: 'all', label: 'All' },
  { value: 'active', label: 'Active' },
  { value: 'inactive', label: 'Inactive' },
] as const
type Status = (typeof STATUSES)[number]['value']

interface AutomationsListPanelProps {
  onViewHistory: () => void
  onGoToWebhooks: () => void
}

export function AutomationsListPanel({ onViewHistory, onGoToWebhooks }: AutomationsListPanelProps) {
  const { data: automations = [], isPending, isSuccess, error, refetch } = useAutomations()
  const [search, setSearch] = useState('')
  const [status, setStatus] = useState<Status>('all')
  const [isSorted, setSorted] = useState(false)

  const create = () => showModal('automationModal', { onViewHistory, onGoToWebhooks })
  const edit = (automation: Automation) => showModal('automationModal', { automation, onViewHistory, onGoToWebhooks })

  const wanted = search.trim().toLowerCase()
  const matching = automations.filter(
    ({ name, enabled }) =>
      name.toLowerCase().includes(wanted) && (status === 'all' || enabled === (status === 'active')),
  )
  const shown = isSorted ? matching.toSorted((a, b) => a.name.localeCompare(b.name)) : matching

  const list = () => {
    if (isPending) return <ItemSkeleton />
    if (automations.length === 0 && !isSuccess) {
      return <LoadFailure label="Failed to load automations" error={error} onRetry={() => void refetch()} />
    }
    if (automations.length === 0) {
      return (
        <EmptyState
          label="No automations yet"
          description="Create your first automation to schedule AI agents to run automatically."
          action={
            <Button variant="outline" size="sm" onClick={create}>
              <Plus /> Create automation
            </Button>
          }
        />
      )
    }
    if (shown.length === 0) {
      return <EmptyState label="No automations match" description="Try adjusting your search or filter." />
    }
    return (
      <ItemList label="Automations" items={shown} keyOf={({ id }) => id} indent={52}>
        {(automation, tabIndex) => <AutomationRow automation={automation} tabIndex={tabIndex} onEdit={edit} />}
      </ItemList>
    )
  }
  return (
    <>
      <PageHeader title="Automations" description="Schedule AI agents to run automatically across your projects." />
      <ListTools
        search={search}
        onSearch={setSearch}
        placeholder="Search automations…"
        filters={
          <>
            <ListFilter<Status> label="Status" options={[...STATUSES]} value={status} onChange={setStatus} />
            <SortByName isOn={isSorted} onChange={setSorted} />
          </>
        }
      >
        <CreateButton label="New automation" onClick={create} />
      </ListTools>
      {list()}
    </>
  )
}
