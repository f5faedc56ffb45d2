/** What the person is working in. An id that is not set travels with no event. */
interface TelemetryScope {
  project_id?: string
  task_id?: string
  conversation_id?: string
}

let scope: TelemetryScope = {}

export function setTelemetryTaskScope({ projectId, taskId }: { projectId: string; taskId: string }): void {
  scope = { project_id: projectId, task_id: taskId }
}

export function clearTelemetryTaskScope(): void {
  scope = {}
}

export function setTelemetryConversationScope(conversationId?: string | null): void {
  scope.conversation_id = conversationId ?? undefined
}

export function getTelemetryScope(): TelemetryScope {
  return { project_id: undefined, task_id: undefined, conversation_id: undefined, ...scope }
}
