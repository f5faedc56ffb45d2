import { stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setImmediate, setTimeout } from 'node:timers/promises'

import { errorMessage } from '#shared/error-message.ts'

import { inTurn, readText, replaceFile, whileClaudeWaits } from '../../agents/config-files/index.ts'
import { makeFolders } from '../../host/fs/index.ts'
import { type ServersFormat, ServersText } from './servers-text.ts'

/** A file of an agent program, which belongs to the person and is also written by the agent. */
export interface ServersFile extends ServersFormat {
  path: string
}

/** The file cannot be read or parsed, so it must not be written either. */
export class UnreadableFileError extends Error {
  constructor(path: string, cause: unknown) {
    super(`${path}: ${errorMessage(cause)}`, { cause })
    this.name = 'UnreadableFileError'
  }
}

/** Returns the entries by name. A missing file has none. */
export async function readServersFile(file: ServersFile): Promise<Map<string, unknown>> {
  return (await readWhole(file)).content.servers
}

/** The lists that were added to files with other settings. Each goes again with its last server. */
const addedLists = new Set<string>()

/**
 * Changes servers of a file, and nothing else in it. `change` gets the present entries, and returns the new ones. An
 * undefined entry removes the server.
 */
export function changeServersFile(
  file: ServersFile,
  change: (servers: Map<string, unknown>) => Map<string, unknown>,
): Promise<void> {
  const list = `${file.path}: ${file.key}`
  const changeNow = async () => {
    for (let isDone = false; !isDone;) {
      const { text, content } = await readWhole(file)
      // Files can have many megabytes, so other requests get their turn in between.
      await setImmediate()
      const changed = content.withServers(change(content.servers), !addedLists.has(list))
      if (changed === (text ?? '')) return
      await makeFolders(dirname(file.path))
      isDone = await replaceFile(file.path, changed, async () => (await readText(file.path)) === text)
      if (isDone && text?.trim() && !content.hasList) addedLists.add(list)
    }
  }
  return inTurn(file.path, () => whileClaudeWaits(file.path, changeNow))
}

/** How long an agent may take to write its file. Until then the file can be empty or end too early. */
const WRITING_MS = 500

async function readWhole(file: ServersFile): Promise<{ text: string | undefined; content: ServersText }> {
  for (;;) {
    try {
      const text = await readText(file.path)
      const content = new ServersText(text ?? '', file)
      if (text !== '' || !(await isBeingWritten(file.path))) return { text, content }
    } catch (error) {
      if (!(await isBeingWritten(file.path))) throw new UnreadableFileError(file.path, error)
    }
    await setTimeout(20)
  }
}

async function isBeingWritten(path: string): Promise<boolean> {
  const age = await stat(path).then(
    ({ mtimeMs }) => Date.now() - mtimeMs,
    () => Infinity,
  )
  return age >= 0 && age < WRITING_MS
}
