import { GitBranch } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { toastFailure } from '../../core/toast/index.ts'
import { MicroLabel, withVisibleMarks } from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { IssueSelector } from '../../settings/issue-picker/index.ts'
import { getProjectStore, getRegisteredTaskData, getTaskStore } from '../../stores/app-state/index.ts'
import { mountedProjectData } from '../../stores/projects/index.ts'
import { GitSyncButtons } from '../git-actions/index.ts'
import { OpenInMenu } from '../open-in/index.ts'

/** Shows a task's folder and branch, with the buttons to push and pull. */
export const TaskPopover = observer(() => {
  const { projectId, taskId, path, workspace } = useProvisionedTask()
  const task = getRegisteredTaskData(projectId, taskId)
  const { sshConnectionId, git } = workspace
  // Other programs can only open folders through the project's saved connection, not on a machine that was created for
  // this task.
  const project = mountedProjectData(getProjectStore(projectId))
  const isReachable =
    sshConnectionId === undefined || (project?.type === 'ssh' && project.connectionId === sshConnectionId)
  return (
    <>
      <div className="flex flex-col">
        <MicroLabel>Task</MicroLabel>
        <span className="font-medium wrap-anywhere">{withVisibleMarks(task?.name)}</span>
      </div>
      {isReachable && <OpenInMenu path={path} sshConnectionId={sshConnectionId} />}
      <div className="flex flex-col gap-2 rounded-control border p-2">
        <Branch name={git.headName ?? 'No branch'} />
        {task?.sourceBranch && (
          <div className="flex min-w-0 items-center gap-1.5 text-small text-foreground-passive">
            Created from
            <Branch name={task.sourceBranch.branch} />
          </div>
        )}
        <GitSyncButtons projectId={projectId} taskId={taskId} />
      </div>
      <IssueSelector
        projectId={projectId}
        repositoryUrl={workspace.repository.repositoryUrl ?? ''}
        projectPath={path}
        excludeTaskId={taskId}
        value={task?.linkedIssue}
        onValueChange={issue =>
          void getTaskStore(projectId, taskId)
            ?.updateLinkedIssue(issue ?? null)
            .catch((error: unknown) => toastFailure('Failed to link the issue', error))
        }
      />
    </>
  )
})

function Branch({ name }: { name: string }) {
  return (
    <span className="flex min-w-0 items-center gap-1.5">
      <GitBranch aria-hidden className="size-3.5 shrink-0 text-foreground-passive" />
      <span className="truncate font-mono text-small">{withVisibleMarks(name)}</span>
    </span>
  )
}
