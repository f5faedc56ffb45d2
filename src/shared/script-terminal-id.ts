interface ScriptTerminal {
  projectId: string
  /** The workspace's id. */
  scopeId?: string
  /** Used when `scopeId` is missing. */
  taskId?: string
  /** "setup", "run", "teardown" or a custom script's name. */
  type: string
  script: string
}

/**
 * Returns the id that both processes use for a script's terminal. It changes with the script's text, so a changed
 * script gets a new terminal.
 */
export async function createScriptTerminalId({ projectId, scopeId, taskId, type, script }: ScriptTerminal) {
  const scope = scopeId ?? taskId
  if (!scope) throw new Error('createScriptTerminalId requires scopeId')
  return (await createHash([projectId, scope, type, script].join('::'))).slice(0, 32)
}

/** Returns the SHA-256 hash of a text in hexadecimal. */
async function createHash(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))
  return [...new Uint8Array(digest)].map(byte => byte.toString(16).padStart(2, '0')).join('')
}
