import { Check, TriangleAlert, Unplug } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useState, type ComponentProps, type ReactNode } from 'react'

import { errorMessage } from '#shared/error-message.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { navigation } from '../../core/navigation/index.ts'
import { Button, cn, Spinner } from '../../core/ui/index.ts'
import { useParams } from '../../parts/layout/index.ts'
import { appState, getProjectManagerStore, getProjectStore } from '../../stores/app-state/index.ts'
import {
  projectViewKind,
  unmountedMountErrorMessage,
  type ProjectCreationRequest,
  type ProjectStore,
} from '../../stores/projects/index.ts'
import { askToRemoveProject } from '../project-actions/index.ts'
import { useRelocation } from '../relocation/index.ts'
import { enterPassword, missingPasswordMessage } from '../ssh-connections/index.ts'
import { ActiveProject } from './active-project.tsx'

const STAGE_LABELS = { 'creating-repo': 'Creating repository', cloning: 'Cloning', registering: 'Registering' }

const STAGES_BY_MODE: Record<ProjectCreationRequest['mode'], (keyof typeof STAGE_LABELS)[]> = {
  pick: ['registering'],
  clone: ['cloning', 'registering'],
  new: ['creating-repo', 'cloning', 'registering'],
}

/** The page of a project in any state. */
export const ProjectMainPanel = observer(() => {
  const project = getProjectStore(useParams('project').params.projectId ?? '')
  const kind = projectViewKind(project)
  if (!project) return null
  if (kind === 'creating') return <PendingProjectStatus project={project} />
  if (kind === 'bootstrapping') return <ProjectBootstrappingPanel />
  if (kind === 'path_not_found') return <ProjectPathNotFoundPanel key={project.id} project={project} />
  if (kind === 'ssh_disconnected') return <ProjectSshDisconnectedPanel key={project.id} project={project} />
  if (kind === 'mount_error') return <ProjectBootstrapErrorPanel project={project} />
  return kind === 'ready' ? <ActiveProject key={project.id} project={project.mountedProject!} /> : null
})

interface PanelProps extends ComponentProps<'div'> {
  icon?: ReactNode
  title: string
}

function Panel({ icon, title, children, ...props }: PanelProps) {
  return (
    <div className="flex flex-1 overflow-y-auto p-6">
      <div
        className="m-auto flex max-w-lg min-w-0 flex-col items-center gap-2 rounded-panel text-center text-foreground-muted outline-offset-12 [&>svg]:size-6 [&>svg]:text-foreground-passive"
        {...props}
      >
        {icon}
        <h1 className="text-title font-medium text-foreground">{title}</h1>
        {children}
      </div>
    </div>
  )
}

const PendingProjectStatus = observer(({ project }: { project: ProjectStore }) => {
  const { id, name, phase, addition, failure } = project
  const stages = STAGES_BY_MODE[addition?.request.mode ?? 'pick']
  const current = stages.findIndex(stage => stage === phase)
  const dismiss = () => {
    getProjectManagerStore().removeUnregisteredProject(id)
    navigation.navigate('home')
  }
  return (
    // Another Enter after "Create" must neither cancel that nor dismiss what was typed.
    <Panel title={name} data-takes-focus tabIndex={-1}>
      <ol className="flex flex-col gap-2 py-2 text-left" aria-live="polite">
        {stages.map((stage, index) => (
          <li
            key={stage}
            aria-current={index === current ? 'step' : undefined}
            className={cn(
              'flex items-center gap-2',
              index === current && 'font-medium text-foreground',
              index > current && 'text-foreground-passive',
            )}
          >
            <span className="flex size-4 items-center justify-center">
              {index < current && <Check className="size-4 text-status-completed" aria-label="Done" />}
              {index === current && <Spinner size="sm" />}
              {index > current && <span className="size-1.5 rounded-full bg-border-mark" />}
            </span>
            {STAGE_LABELS[stage]}
          </li>
        ))}
      </ol>
      {failure && (
        <>
          <p
            role="alert"
            className="max-h-60 overflow-y-auto rounded-control bg-destructive-soft px-3 py-2 text-small wrap-anywhere whitespace-pre-wrap text-destructive"
          >
            {failure.message || 'An error occurred'}
          </p>
          <div className="flex gap-2">
            <Button variant="outline" onClick={dismiss}>
              Dismiss
            </Button>
            <Button variant="outline" onClick={() => showModal('addProjectModal', { failedProjectId: id })}>
              Try again
            </Button>
          </div>
        </>
      )}
      {!failure && (
        <Button variant="outline" onClick={dismiss}>
          Cancel
        </Button>
      )}
    </Panel>
  )
})

function ProjectBootstrappingPanel() {
  return (
    <div role="status" className="m-auto flex animate-late items-center gap-2 text-foreground-muted">
      <Spinner size="sm" />
      Setting up project…
    </div>
  )
}

/** Opens the project again, since the cause may be gone, such as a missing disk. */
function openAgain(projectId: string): void {
  // The panel keeps showing the project's state, including errors.
  getProjectManagerStore()
    .mountProject(projectId)
    .catch(() => {})
}

const ProjectBootstrapErrorPanel = observer(({ project }: { project: ProjectStore }) => (
  <Panel icon={<TriangleAlert />} title="Failed to set up project">
    <p role="alert" className="wrap-anywhere whitespace-pre-wrap">
      {unmountedMountErrorMessage(project)}
    </p>
    <Button variant="link" onClick={() => openAgain(project.id)}>
      Try again
    </Button>
  </Panel>
))

const ProjectSshDisconnectedPanel = observer(({ project }: { project: ProjectStore }) => {
  const connectionId = project.failure?.type === 'ssh-disconnected' ? project.failure.connectionId : null
  const [failure, setFailure] = useState<string>()
  const reconnect = async () => {
    if (!connectionId) return
    setFailure(undefined)
    try {
      await appState.sshConnections.connect(connectionId)
    } catch (error) {
      setFailure(errorMessage(error))
      return
    }
    openAgain(project.id)
  }
  const missingPassword = missingPasswordMessage(connectionId)
  const isConnecting =
    connectionId !== null && ['connecting', 'reconnecting'].includes(appState.sshConnections.stateFor(connectionId))
  return (
    <Panel icon={<Unplug />} title="SSH not connected">
      <p>{missingPassword ?? 'The SSH connection for this project is unavailable.'}</p>
      {failure && (
        <p role="alert" className="text-small wrap-anywhere text-destructive">
          {failure}
        </p>
      )}
      {missingPassword && connectionId ? (
        <Button variant="link" onClick={() => enterPassword(connectionId)}>
          Enter password
        </Button>
      ) : (
        <Button variant="link" disabled={isConnecting || !connectionId} onClick={() => void reconnect()}>
          {isConnecting ? 'Connecting…' : 'Reconnect'}
        </Button>
      )}
    </Panel>
  )
})

const ProjectPathNotFoundPanel = observer(({ project }: { project: ProjectStore }) => {
  const { id, data } = project
  const relocation = useRelocation(project)
  return (
    <Panel icon={<TriangleAlert />} title="Project not found">
      <code className="font-mono text-small wrap-anywhere">{data?.path}</code>
      <p>The project directory no longer exists at the configured path.</p>
      {relocation.details}
      <div className="flex gap-4">
        <Button variant="link" onClick={() => openAgain(id)}>
          Try again
        </Button>
        {relocation.button}
        <Button variant="link" className="text-destructive" onClick={() => askToRemoveProject(id)}>
          Remove Project
        </Button>
      </div>
    </Panel>
  )
})
