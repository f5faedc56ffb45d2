/**
 * Returns the id that both processes use for a pseudo-terminal session. The scope is a task, or a workspace for its
 * scripts. The leaf is a conversation, a terminal or a script.
 */
export function makePtySessionId(projectId: string, scopeId: string, leafId: string): string {
  return `${projectId}:${scopeId}:${leafId}`
}
