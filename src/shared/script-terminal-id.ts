interface ScriptTerminal {
  projectId: string
  /** The workspace's id. */
  scopeId?: string
  /** Stands in for a missing `scopeId`. */
  taskId?: string
  /** "setup", "run", "teardown" or a custom script's name. */
  type: string
  script: string
}

/** The id under which both processes know a script's terminal. A changed script gets a terminal of its own. */
export async function createScriptTerminalId({ projectId, scopeId, taskId, type, script }: ScriptTerminal) {
  const scope = scopeId ?? taskId
  if (!scope) throw new Error('createScriptTerminalId requires scopeId')
  return (await createHash([projectId, scope, type, script].join('::'))).slice(0, 32)
}

/** The text's SHA-256 digest in hexadecimal digits. */
async function createHash(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))
  return [...new Uint8Array(digest)].map(byte => byte.toString(16).padStart(2, '0')).join('')
}
