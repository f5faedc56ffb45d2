/*
 * Carries out what a user asks of a task: showing, pinning, archiving, restoring or deleting it.
 * The requests go to the task's own store or to the task manager of its project, and a rejected
 * one ends in a toast, except when a task is provisioned. Deleting asks each time, archiving only
 * if agents or programs would be ended. Both then take the user from the task's screen to its
 * project. Where a project or task has no store, the optional calls send no request.
 */
import { doOnce } from '../../core/do-once/index.ts'
import { showModal } from '../../core/modal-host/index.ts'
import { navigation } from '../../core/navigation/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { getTaskManagerStore, getTaskStore, getTaskView } from '../../stores/app-state/index.ts'
import { askToEndWork } from './agents-at-work.ts'
import { describeUnsavedWork } from './unsaved-work.ts'

// These functions return at once and show their effect immediately. If the request fails, the effect is undone and an
// error is shown.

/** Shows a task and provisions it, also after a failure. */
export function openTask(projectId: string, taskId: string): void {
  // Looks up the view when it is called, which is after the provisioning for a task that needs it.
  // Without a view nothing happens.
  const showWaitingAgent = () => getTaskView(projectId, taskId)?.tabManager.showWaitingAgent()
  const task = getTaskStore(projectId, taskId)
  if (task?.state === 'unprovisioned')
    getTaskManagerStore(projectId)
      ?.provisionTask(taskId)
      // The task's screen shows an error.
      .then(showWaitingAgent, () => {})
  else showWaitingAgent()
  // Doesn't wait for the provisioning, so the task's screen is there while it goes on and can show
  // how it ends.
  navigation.navigate('task', { projectId, taskId })
}

export function setTaskPinned(projectId: string, taskId: string, isPinned: boolean): void {
  getTaskStore(projectId, taskId)
    ?.setPinned(isPinned)
    .catch((error: unknown) => toastFailure(`Failed to ${isPinned ? 'pin' : 'unpin'} the task`, error))
}

/** Asks first if agents or programs in terminals are at work there, because they are stopped. */
export function askToArchiveTasks(projectId: string, taskIds: string[], onArchive = () => {}): Promise<void> {
  // One id gives "Archive task", three give "Archive 3 tasks".
  const title = `Archive ${taskIds.length === 1 ? 'task' : `${taskIds.length} tasks`}`
  const archive = () => {
    // The requests are started one after another without waiting for an answer, so `onArchive`
    // runs before it is known whether they succeed.
    for (const taskId of taskIds) archiveTask(projectId, taskId)
    onArchive()
  }
  // `askToEndWork` is finished once its dialog is shown, so the end of this promise doesn't mean
  // that the user has agreed.
  return doOnce({ archive: taskIds }, () => askToEndWork(taskIds, { title, confirmLabel: 'Archive' }, archive))
}

function archiveTask(projectId: string, taskId: string): void {
  leaveTask(projectId, taskId)
  getTaskManagerStore(projectId)
    ?.archiveTask(taskId)
    .catch((error: unknown) => toastFailure('Failed to archive the task', error))
}

export function restoreTask(projectId: string, taskId: string): void {
  getTaskManagerStore(projectId)
    ?.restoreTask(taskId)
    .catch((error: unknown) => toastFailure('Failed to restore the task', error))
}

export function askToDeleteTask(projectId: string, taskId: string): void {
  // Read before the dialog opens, so its text keeps this name even if the task changes in the
  // meantime.
  const name = getTaskStore(projectId, taskId)?.displayName ?? ''
  showModal('confirmActionModal', {
    title: 'Delete task',
    description: `"${name}" will be permanently deleted. This action cannot be undone.`,
    confirmLabel: 'Delete',
    variant: 'destructive',
    // Passed as a function, so the dialog can open before the slow checks of the disk are done.
    findWarning: () => describeUnsavedWork(projectId, [taskId]),
    onSuccess: () => deleteTask(projectId, taskId),
  })
}

export function askToDeleteTasks(projectId: string, taskIds: string[], onDelete: () => void): void {
  const title = `Delete ${taskIds.length} ${taskIds.length === 1 ? 'task' : 'tasks'}`
  showModal('confirmActionModal', {
    title,
    description: 'The selected tasks will be permanently deleted. This action cannot be undone.',
    confirmLabel: title,
    variant: 'destructive',
    findWarning: () => describeUnsavedWork(projectId, taskIds),
    onSuccess: () => {
      for (const taskId of taskIds) deleteTask(projectId, taskId)
      onDelete()
    },
  })
}

function deleteTask(projectId: string, taskId: string): void {
  getTaskManagerStore(projectId)
    ?.deleteTask(taskId)
    .catch((error: unknown) => toastFailure('Failed to delete the task', error))
  leaveTask(projectId, taskId)
}

/** Leaves the screen of a task that is being archived or deleted. */
function leaveTask(projectId: string, taskId: string): void {
  // Deleting five tasks from a list changes the screen only if one of the five is the one shown.
  if (navigation.shownTask?.taskId === taskId) navigation.navigate('project', { projectId })
}
