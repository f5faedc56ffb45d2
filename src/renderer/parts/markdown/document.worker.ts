import { errorMessage } from '#shared/error-message.ts'

import { highlighter } from './highlighter.ts'
import { readDocument, type DocumentTree } from './read-document.ts'

export interface DocumentRequest {
  text: string
  /** Whether the text may contain HTML, and its code gets colours. */
  isFull: boolean
}

export type DocumentAnswer = { tree: DocumentTree } | { failure: string }

async function answer({ text, isFull }: DocumentRequest): Promise<DocumentAnswer> {
  try {
    return { tree: readDocument(text, isFull ? await highlighter : undefined) }
  } catch (error) {
    return { failure: errorMessage(error) }
  }
}

addEventListener('message', ({ data }: MessageEvent<DocumentRequest>) => {
  void answer(data).then(document => postMessage(document, { transfer: [] }))
})
