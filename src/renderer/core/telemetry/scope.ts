/** The project, task and conversation that the person is working in. */
interface TelemetryScope {
  project_id: string | undefined
  task_id: string | undefined
  conversation_id: string | undefined
}

const NOWHERE: TelemetryScope = { project_id: undefined, task_id: undefined, conversation_id: undefined }
let scope = NOWHERE

export function setTelemetryTaskScope({ projectId, taskId }: { projectId: string; taskId: string }): void {
  scope = { ...NOWHERE, project_id: projectId, task_id: taskId }
}

export function clearTelemetryTaskScope(): void {
  scope = NOWHERE
}

export function setTelemetryConversationScope(conversationId?: string | null): void {
  scope = { ...scope, conversation_id: conversationId ?? undefined }
}

export const getTelemetryScope = (): Readonly<TelemetryScope> => scope
