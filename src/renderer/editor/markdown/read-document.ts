import rehypeShiki from '@shikijs/rehype/core'
import ReactMarkdown from 'react-markdown'
import rehypeRaw from 'rehype-raw'
import rehypeSanitize from 'rehype-sanitize'
import remarkGfm from 'remark-gfm'
import type { HighlighterCore } from 'shiki/core'

import { sanitizeSchema } from './sanitize-schema.ts'

const COLOURS = {
  themes: { light: 'github-light', dark: 'github-dark' },
  defaultColor: false,
  fallbackLanguage: 'text',
  // For each line. The first one of a language takes long, since its rules are made ready then.
  tokenizeTimeLimit: 5000,
  tokenizeMaxLineLength: 2000,
} as const

/** The elements of a document, in the form in which plugins of the markdown reader hand them on. */
export interface DocumentTree {
  type: string
  children?: DocumentTree[]
}

/** A page nests its elements some ten deep. Thousands would be more than the window can draw. */
const MAX_DEPTH = 500

/** Reads a text into elements, as a page shows them. It can take long, and fails for one that nobody could draw. */
export function readDocument(text: string, colours: HighlighterCore): DocumentTree {
  const empty: DocumentTree = { type: 'root', children: [] }
  let document = empty
  const take = () => (tree: DocumentTree) => {
    document = tree
    return empty
  }
  ReactMarkdown({
    children: text,
    remarkPlugins: [remarkGfm],
    rehypePlugins: [rehypeRaw, [rehypeSanitize, sanitizeSchema], [rehypeShiki, colours, COLOURS], take],
  })
  let level = [document]
  for (let depth = 0; level.length > 0; depth++) {
    if (depth > MAX_DEPTH) throw new Error('Its parts are nested too deep')
    level = level.flatMap(({ children = [] }) => children)
  }
  return document
}
