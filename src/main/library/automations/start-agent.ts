import { randomUUID } from 'node:crypto'

import { getProvider } from '#shared/agent-catalog/index.ts'
import { errorMessage } from '#shared/error-message.ts'
import { conversationCreatedChannel } from '#shared/events.ts'

import { events } from '../../core/events/index.ts'
import { sshConnectionManager } from '../../host/ssh/index.ts'
import { createConversation, deleteConversation } from '../../workspace/conversations/index.ts'
import { getProjectById, projectManager } from '../../workspace/projects/index.ts'
import { provisionTask } from '../../workspace/task-actions/index.ts'
import { findTask, resolveTask } from '../../workspace/tasks/index.ts'
import type { AutomationRow } from './rows.ts'

/** Starts the automation's agent in a new conversation of its task. Throws with a reason for the person. */
export async function startAgent(automation: AutomationRow, initialPrompt: string): Promise<void> {
  const { task_id: taskId, provider, name: title, auto_approve } = automation
  if (!getProjectById(automation.project_id)) {
    throw new Error('This computer does not have the project of this automation. It may be on another one.')
  }
  if (taskId === null) {
    throw new Error('No task configured for this automation. Edit the automation and select a task.')
  }
  const projectId = await makeTaskLive(taskId)
  if (!(await resolveTask(taskId)?.conversations.isInstalled(provider))) {
    const name = getProvider(provider)?.name ?? provider
    throw new Error(`${name} is not installed where the task works. Install it there, or select another agent.`)
  }
  const id = randomUUID()
  try {
    const conversation = await createConversation({
      id,
      projectId,
      taskId,
      provider,
      title,
      autoApprove: auto_approve ?? false,
      initialPrompt,
      isInitialConversation: false,
      automationId: automation.id,
    })
    events.emit(conversationCreatedChannel, { conversation })
  } catch (error) {
    // Otherwise each failed run would leave a conversation without an agent.
    await deleteConversation(projectId, taskId, id)
    throw error
  }
}

/** Does what opening the task in the window would do. Returns the id of its project. */
async function makeTaskLive(taskId: string): Promise<string> {
  const task = findTask(taskId)
  const project = task && getProjectById(task.projectId)
  if (!project) throw new Error('The task was deleted. Edit the automation and select another task.')
  if (task.archivedAt) {
    throw new Error(`The task "${task.name}" is archived. Restore it, or edit the automation and select another task.`)
  }
  if (project.type === 'ssh' && project.connectionId !== null) await reachHost(project.name, project.connectionId)
  const opened = await projectManager.openProject(project)
  if (!opened.success) throw new Error(`The project "${project.name}" could not be opened: ${opened.error.message}`)
  await provisionTask(taskId, false)
  return project.id
}

/** An open project may have lost its connection long ago, for example while the computer was asleep. */
async function reachHost(projectName: string, connectionId: string): Promise<void> {
  const host = `The host of the project "${projectName}"`
  const reach = () => sshConnectionManager.reach(connectionId)
  try {
    await reach()
    // A dead connection still counts as open. If it is one, this fails after minutes, and a new one can be opened.
    await sshConnectionManager.getProxy(connectionId)?.exec('true').catch(reach)
  } catch (error) {
    throw new Error(`${host} cannot be reached: ${errorMessage(error)}`, { cause: error })
  }
  if (!sshConnectionManager.isConnected(connectionId)) {
    throw new Error(`${host} has refused the last login. Connect to it yourself before the next run.`)
  }
}
