import { errorMessage } from '#shared/error-message.ts'

import { highlighter } from './highlighter.ts'
import { readDocument, type DocumentTree } from './read-document.ts'

export type DocumentAnswer = { tree: DocumentTree } | { failure: string }

async function answer(text: string): Promise<DocumentAnswer> {
  try {
    return { tree: readDocument(text, await highlighter) }
  } catch (error) {
    return { failure: errorMessage(error) }
  }
}

addEventListener('message', ({ data }: MessageEvent<string>) => {
  void answer(data).then(document => postMessage(document, { transfer: [] }))
})
