import rehypeShiki from '@shikijs/rehype/core'
import ReactMarkdown from 'react-markdown'
import rehypeRaw from 'rehype-raw'
import rehypeSanitize from 'rehype-sanitize'
import remarkGfm from 'remark-gfm'
import type { HighlighterCore } from 'shiki/core'

import { withoutExcessMarks } from '#shared/excess-marks.ts'

import { sanitizeSchema } from './sanitize-schema.ts'

const COLOURS = {
  themes: { light: 'light-plus', dark: 'dark-plus' },
  defaultColor: false,
  fallbackLanguage: 'text',
  // The limit for one line. The first line of a language takes long, because its grammar is compiled then.
  tokenizeTimeLimit: 5000,
  tokenizeMaxLineLength: 2000,
} as const

/** The syntax tree of a document, as the plugins of `ReactMarkdown` exchange it. */
export interface DocumentTree {
  type: string
  children?: DocumentTree[]
}

/** Normal documents nest about ten levels deep. With thousands of levels, rendering would crash the window. */
const MAX_DEPTH = 500

/**
 * Parses a markdown text into elements. This can take long. Throws if the elements are nested too deeply to be rendered.
 * Without a highlighter, code gets no colours and HTML is left out.
 */
export function readDocument(text: string, colours?: HighlighterCore): DocumentTree {
  const empty: DocumentTree = { type: 'root', children: [] }
  let document = empty
  const take = () => (tree: DocumentTree) => {
    document = tree
    return empty
  }
  ReactMarkdown({
    children: withoutExcessMarks(text),
    remarkPlugins: [remarkGfm],
    rehypePlugins: colours
      ? [rehypeRaw, [rehypeSanitize, sanitizeSchema], [rehypeShiki, colours, COLOURS], take]
      : [[rehypeSanitize, sanitizeSchema], take],
  })
  let level = [document]
  for (let depth = 0; level.length > 0; depth++) {
    if (depth > MAX_DEPTH) throw new Error('Its parts are nested too deep')
    level = level.flatMap(({ children = [] }) => children)
  }
  return document
}
