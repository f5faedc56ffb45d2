const waiting = new Set<string>()

/**
 * For a question that can be asked only after a request. Meanwhile, a second call with the same key is ignored, such as
 * that of a double click.
 */
export async function askOnce(key: string, ask: () => Promise<void>): Promise<void> {
  if (waiting.has(key)) return
  waiting.add(key)
  try {
    await ask()
  } finally {
    waiting.delete(key)
  }
}
