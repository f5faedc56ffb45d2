import { ChevronRight, Cloud, Plus, RotateCcw, Server, Trash2, TriangleAlert } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useEffect } from 'react'

import { showModal } from '../../core/modal-host/index.ts'
import { navigation } from '../../core/navigation/index.ts'
import {
  cn,
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuSeparator,
  ContextMenuTrigger,
  Spinner,
  Tooltip,
  TooltipContent,
  TooltipTrigger,
  withVisibleMarks,
} from '../../core/ui/index.ts'
import { ProjectAvatar } from '../../parts/project-marks/index.ts'
import { ConnectionStatusDot } from '../../parts/task-context/index.ts'
import { appState, getProjectStore, getRepositoryStore } from '../../stores/app-state/index.ts'
import { mostUrgentStatus } from '../../stores/conversations/index.ts'
import { projectViewKind, type ProjectStore } from '../../stores/projects/index.ts'
import { taskAgentStatus } from '../../stores/tasks/index.ts'
import { askToRemoveProject } from '../project-actions/index.ts'
import { AgentStatusIndicator } from '../task-marks/index.ts'
import { SidebarItemMiniButton, SidebarMenuRow, SidebarRowName, TagDot } from './sidebar-parts.tsx'

const ADDITION_LABELS: Partial<Record<NonNullable<ProjectStore['phase']>, string>> = {
  'creating-repo': 'Creating repository…',
  cloning: 'Cloning…',
  registering: 'Registering…',
  error: 'Failed',
}

/** Loads the branches in advance, because the dialog for a new task shows them first. */
function fetchBranches(projectId: string): void {
  const repository = getRepositoryStore(projectId)
  void repository?.localData.load()
  void repository?.remoteData.load()
}

export const SidebarProjectItem = observer(({ projectId, tabIndex }: { projectId: string; tabIndex?: number }) => {
  const project = getProjectStore(projectId)
  const isActive = navigation.currentViewId === 'project' && navigation.place.projectId === projectId
  useEffect(() => {
    if (isActive) fetchBranches(projectId)
  }, [isActive, projectId])
  if (!project) return null
  const isBeingAdded = project.state === 'unregistered'
  const kind = projectViewKind(project)
  const [tag] = appState.sidebar.projectTagsMap.get(projectId) ?? []
  const connectionId = project.data?.type === 'ssh' ? project.data.connectionId : undefined
  return (
    <ContextMenu>
      <ContextMenuTrigger
        render={
          <SidebarMenuRow
            isActive={isActive}
            className="gap-1 px-1 text-foreground"
            onClick={() => navigation.navigate('project', { projectId })}
          >
            {isBeingAdded ? <AdditionMark project={project} /> : <ExpandButton project={project} tabIndex={tabIndex} />}
            <SidebarRowName
              isActive={isActive}
              tabIndex={tabIndex}
              state={appState.projects.places.get(projectId)}
              className={cn('min-w-0', kind === 'bootstrapping' && 'text-foreground-passive')}
            >
              {project.name}
            </SidebarRowName>
            <ProjectPlace project={project} />
            <span className="flex min-w-0 flex-1 items-center gap-1.5 pl-1">
              {tag !== undefined && <TagDot tag={tag} />}
              {connectionId && <ConnectionStatusDot state={appState.sshConnections.stateFor(connectionId)} />}
              {kind === 'path_not_found' && <Warning label="Project not found at path" />}
            </span>
            <span className="group/end relative">
              <HiddenTasksStatus project={project} />
              <SidebarItemMiniButton
                label="New task"
                disabled={isBeingAdded}
                tabIndex={tabIndex}
                className="relative opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100 disabled:invisible finger:first:opacity-100"
                onPointerEnter={() => fetchBranches(projectId)}
                onClick={() => showModal('taskModal', { projectId })}
              >
                <Plus />
              </SidebarItemMiniButton>
            </span>
          </SidebarMenuRow>
        }
      />
      <ContextMenuContent>
        {project.data?.type === 'ssh' && <ConnectionItems projectId={projectId} connectionId={connectionId} />}
        <ContextMenuItem variant="destructive" onClick={() => askToRemoveProject(projectId)}>
          <Trash2 /> Remove Project
        </ContextMenuItem>
      </ContextMenuContent>
    </ContextMenu>
  )
})

/** Tells projects of the same name apart. */
const ProjectPlace = observer(({ project }: { project: ProjectStore }) => {
  const place = appState.projects.places.get(project.id)
  if (place === undefined) return null
  return (
    <small
      aria-hidden
      title={project.data?.path}
      className="min-w-0 shrink-[100] truncate pl-1.5 text-foreground-passive"
    >
      {withVisibleMarks(place)}
    </small>
  )
})

const ConnectionItems = observer(
  ({ projectId, connectionId }: { projectId: string; connectionId: string | null | undefined }) => (
    <>
      <ContextMenuItem
        disabled={!connectionId || appState.sshConnections.stateFor(connectionId) === 'connected'}
        // The result shows in the dot beside the name. The project then opens by itself.
        onClick={() => connectionId && appState.sshConnections.connect(connectionId).catch(() => {})}
      >
        <RotateCcw /> Reconnect
      </ContextMenuItem>
      <ContextMenuItem
        onClick={() =>
          showModal('changeProjectConnectionModal', { projectId, currentConnectionId: connectionId ?? undefined })
        }
      >
        <Server /> Change SSH Connection
      </ContextMenuItem>
      <ContextMenuSeparator />
    </>
  ),
)

/** The combined agent status of a collapsed project's tasks. Hidden while the pointer shows the button in its place. */
const HiddenTasksStatus = observer(({ project }: { project: ProjectStore }) => {
  if (!project.taskManager || appState.sidebar.expandedProjectIds.has(project.id)) return null
  const tasks = [...project.taskManager.tasks.values()]
  return (
    <AgentStatusIndicator
      status={mostUrgentStatus(tasks.map(taskAgentStatus))}
      className="absolute inset-0 transition-opacity group-focus-within/end:opacity-0 group-hover/row:opacity-0"
    />
  )
})

/** Shows the project's picture, and an arrow while the pointer is over the row. */
const ExpandButton = observer(({ project, tabIndex }: { project: ProjectStore; tabIndex?: number }) => {
  const isExpanded = appState.sidebar.expandedProjectIds.has(project.id)
  const picture = 'absolute transition-opacity group-hover/row:opacity-0 group-focus-visible/expand:opacity-0'
  return (
    <SidebarItemMiniButton
      label={isExpanded ? 'Collapse' : 'Expand'}
      aria-expanded={isExpanded}
      tabIndex={tabIndex}
      className="group/expand relative aria-expanded:bg-transparent"
      onClick={() => appState.sidebar.toggleProjectExpanded(project.id)}
    >
      {project.data?.type === 'ssh' && !project.data.logo ? (
        <Cloud className={cn('size-4', picture)} />
      ) : (
        <ProjectAvatar name={project.name} logo={project.data?.logo} className={picture} />
      )}
      <ChevronRight
        className={cn(
          'opacity-0 transition-[opacity,rotate] group-hover/row:opacity-100 group-focus-visible/expand:opacity-100',
          isExpanded && 'rotate-90',
        )}
      />
    </SidebarItemMiniButton>
  )
})

const AdditionMark = observer(({ project }: { project: ProjectStore }) => {
  const label = ADDITION_LABELS[project.phase ?? 'idle'] ?? 'Loading…'
  if (project.phase === 'error') return <Warning label={label} />
  return (
    <Tooltip>
      <TooltipTrigger
        render={
          <span className="inline-flex size-6 shrink-0 items-center justify-center">
            <Spinner aria-label="Loading" />
          </span>
        }
      />
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
})

function Warning({ label }: { label: string }) {
  return (
    <Tooltip>
      <TooltipTrigger
        render={
          <span role="img" aria-label={label} className="inline-flex size-6 shrink-0 items-center justify-center">
            <TriangleAlert className="size-3.5 text-warning" />
          </span>
        }
      />
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
}
