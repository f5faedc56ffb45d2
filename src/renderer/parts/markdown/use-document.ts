import { useEffect, useState } from 'react'

import type { DocumentAnswer, DocumentRequest } from './document.worker.ts'
import DocumentWorker from './document.worker.ts?worker'

/** Enough for the longest text that can be opened, even on a busy machine. */
const LIMIT_MS = 20_000

/** The results for the latest texts, by variant and text, so that a document appears at once when the person returns to it. */
const known = new Map<string, DocumentAnswer>()
const MAX_KNOWN = 20

let worker: Worker | undefined
let turn: Promise<unknown> = Promise.resolve()

/**
 * Parses a text in a worker, because some texts take minutes, and a stranger may have written one. Returns the result
 * of the previous text until then, and a failure if it takes too long.
 */
export function useDocument({ text, isFull }: DocumentRequest): DocumentAnswer | undefined {
  const key = `${isFull} ${text}`
  const [answer, setAnswer] = useState(() => known.get(key))
  useEffect(() => {
    let isWanted = true
    const read = async () => {
      if (!isWanted) return
      const document = known.get(key) ?? (await ask({ text, isFull }))
      if ('tree' in document) remember(key, document)
      if (isWanted) setAnswer(document)
    }
    turn = turn.then(read)
    return () => {
      isWanted = false
    }
  }, [key, text, isFull])
  return answer
}

function remember(key: string, document: DocumentAnswer): void {
  known.delete(key)
  known.set(key, document)
  if (known.size > MAX_KNOWN) known.delete(known.keys().next().value!)
}

function ask(request: DocumentRequest): Promise<DocumentAnswer> {
  const reader = (worker ??= new DocumentWorker())
  const answered = new AbortController()
  const { signal } = answered
  return new Promise<DocumentAnswer>(resolve => {
    const giveUp = (failure: string) => {
      reader.terminate()
      worker = undefined
      resolve({ failure })
    }
    const timer = setTimeout(giveUp, LIMIT_MS, 'It takes too long to read')
    signal.addEventListener('abort', () => clearTimeout(timer))
    // There is no message if the worker's own code could not be loaded.
    reader.addEventListener('error', ({ message }) => giveUp(message || 'Its reader could not be loaded'), { signal })
    reader.addEventListener('message', ({ data }: MessageEvent<DocumentAnswer>) => resolve(data), { signal })
    reader.postMessage(request, [])
  }).finally(() => answered.abort())
}
