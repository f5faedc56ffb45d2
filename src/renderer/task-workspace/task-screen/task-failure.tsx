import { observer } from 'mobx-react-lite'

import { askForFocus } from '../../core/focus/index.ts'
import { Button } from '../../core/ui/index.ts'
import { promptDraft } from '../../projects/agent-choice/index.ts'
import { usePathStatus } from '../../projects/pickers/index.ts'
import { useRelocation } from '../../projects/relocation/index.ts'
import { enterPassword, missingPasswordMessage } from '../../projects/ssh-connections/index.ts'
import { askToDeleteTask } from '../../projects/task-actions/index.ts'
import { appState, getTaskManagerStore, getTaskStore } from '../../stores/app-state/index.ts'
import { unmountedMountErrorMessage, type ProjectStore } from '../../stores/projects/index.ts'
import { taskErrorMessage } from '../../stores/tasks/index.ts'

export const FAILURES = {
  'create-error': 'Error creating task',
  'provision-error': 'Failed to set up workspace',
  'project-error': 'Failed to set up workspace',
  'teardown-error': 'Failed to tear down workspace',
}

/** Whether the project's folder has gone, perhaps after the project was opened. */
function useIsFolderMissing({ data, failure }: ProjectStore): boolean {
  const connectionId = data?.type === 'ssh' ? data.connectionId : undefined
  // A host that cannot be reached would seem to have no folder.
  const isReachable = connectionId === undefined || appState.sshConnections.stateFor(connectionId ?? '') === 'connected'
  const machine = connectionId ? ({ type: 'ssh', connectionId } as const) : ({ type: 'local' } as const)
  const { status } = usePathStatus(isReachable ? machine : undefined, data?.path ?? '')
  return failure?.type === 'path-not-found' || status?.isDirectory === false
}

/** Returns why a task's project is not open. */
function projectErrorMessage(project: ProjectStore): string {
  return project.failure?.type === 'ssh-disconnected'
    ? 'The host of this project can not be reached. The task opens as soon as it is back.'
    : unmountedMountErrorMessage(project)
}

interface TaskFailureProps {
  project: ProjectStore
  taskId: string
  kind: keyof typeof FAILURES
}

/** Shows why a task can't be used, with the ways to go on. */
export const TaskFailure = observer(({ project, taskId, kind }: TaskFailureProps) => {
  const task = getTaskStore(project.id, taskId)
  const relocation = useRelocation(project)
  const isFolderMissing = useIsFolderMissing(project)
  const connectionId = project.failure?.type === 'ssh-disconnected' ? project.failure.connectionId : null
  const missingPassword = missingPasswordMessage(connectionId)
  const retry = () => {
    const life = task?.life
    const retrying = getTaskManagerStore(project.id)?.retry(taskId)
    // The screen shows the result.
    retrying?.catch(() => {})
    if (retrying && life?.phase === 'create-error') promptDraft.useAgain(life.request, retrying)
    askForFocus('task')
  }
  return (
    <div role="alert" className="flex max-h-full max-w-lg min-w-0 flex-col items-center gap-1">
      <h1 className="font-medium text-status-error">{FAILURES[kind]}</h1>
      <p className="min-h-0 overflow-y-auto text-small wrap-anywhere whitespace-pre-wrap text-foreground-muted">
        {kind === 'project-error' ? (missingPassword ?? projectErrorMessage(project)) : taskErrorMessage(task)}
      </p>
      {isFolderMissing && relocation.details}
      <div className="mt-1 flex gap-4">
        {missingPassword && connectionId ? (
          <Button variant="link" onClick={() => enterPassword(connectionId)}>
            Enter password
          </Button>
        ) : (
          <Button variant="link" onClick={retry}>
            Try again
          </Button>
        )}
        {isFolderMissing && relocation.button}
        {kind === 'create-error' && (
          <Button variant="link" className="text-destructive" onClick={() => askToDeleteTask(project.id, taskId)}>
            Delete
          </Button>
        )}
      </div>
    </div>
  )
})
