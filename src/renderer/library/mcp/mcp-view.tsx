import { useState } from 'react'

import type { McpServer } from '#shared/mcp.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { EmptyState, FailedState } from '../../core/ui/index.ts'
import { PageHeader } from '../../parts/page/index.ts'
import { CreateButton, ItemGrid, ItemSkeleton, ListTools, RefreshButton } from '../item-list/index.ts'
import { McpCard } from './mcp-card.tsx'
import { isOfProjects, keyOf, type McpDialogMode } from './server-form.ts'
import { useMcps } from './use-mcps.ts'

/** The person's MCP servers, and others that can be added. */
export function McpView() {
  const mcps = useMcps()
  const { installed, catalog } = mcps
  const [search, setSearch] = useState('')

  const confirmRemoval = (server: McpServer, onRemoved: () => void) =>
    showModal('confirmActionModal', {
      title: 'Remove MCP server?',
      description: `This will remove "${server.name}" from ${isOfProjects(server) ? 'its projects' : 'all agents'}. This action cannot be undone.`,
      confirmLabel: 'Remove',
      variant: 'destructive',
      onSuccess: () => {
        onRemoved()
        void mcps.removeServer(server)
      },
    })
  const open = (mode: McpDialogMode) =>
    showModal('mcpServerModal', {
      mode,
      installed,
      onSave: server => mcps.saveServer(server, mode),
      onRemove: confirmRemoval,
    })

  const matches = (...texts: string[]) => texts.some(text => text.toLowerCase().includes(search.toLowerCase()))
  const added = installed.filter(({ name }) => matches(name))
  const names = new Set(installed.map(({ name }) => name))
  const recommended = catalog.filter(({ key, name, description }) => !names.has(key) && matches(name, description))

  const content = () => {
    if (mcps.isLoading) return <ItemSkeleton hasPicture />
    if (mcps.failure) {
      return <FailedState label="Failed to load MCP servers" description={mcps.failure.message} onRetry={mcps.retry} />
    }
    if (added.length + recommended.length === 0) {
      return <EmptyState label={search ? 'No servers match your search.' : 'No servers available.'} />
    }
    return (
      <ItemGrid
        sections={[
          {
            title: 'Added',
            items: added.map(server => ({
              key: keyOf(server),
              render: tabIndex => (
                <McpCard
                  server={server}
                  entry={catalog.find(({ key }) => key === server.name)}
                  tabIndex={tabIndex}
                  onOpen={() => open({ type: 'edit', server })}
                />
              ),
            })),
          },
          {
            title: 'Recommended',
            items: recommended.map(entry => ({
              key: `offered ${entry.key}`,
              render: tabIndex => (
                <McpCard entry={entry} tabIndex={tabIndex} onOpen={() => open({ type: 'add-catalog', entry })} />
              ),
            })),
          },
        ]}
      />
    )
  }
  return (
    <>
      <PageHeader title="MCP" description="Connect your agents with external data sources and tools" />
      <ListTools search={search} onSearch={setSearch} placeholder="Search servers...">
        <RefreshButton label="Refresh providers" isRefreshing={mcps.isRefreshing} onClick={mcps.refresh} />
        <CreateButton label="Custom MCP" onClick={() => open({ type: 'add-custom' })} />
      </ListTools>
      {content()}
    </>
  )
}
