import './markdown.css'
import { createContext, use, useMemo, type ComponentProps } from 'react'
import ReactMarkdown, { defaultUrlTransform, type Components } from 'react-markdown'
import rehypeSanitize from 'rehype-sanitize'
import remarkGfm from 'remark-gfm'

import { rpc } from '../../core/rpc/index.ts'
import { cn } from '../../core/ui/index.ts'
import { DrawnImage } from '../drawings/index.ts'
import { findAnchor } from './anchors.ts'
import { ResolvedImage, type ResolveImage } from './resolved-image.tsx'
import { sanitizeSchema } from './sanitize-schema.ts'
import { useDocument } from './use-document.ts'

interface MarkdownRendererProps {
  content: string
  /** "compact" is for short texts in dialogs. It supports no HTML, no local images and no code colours. */
  variant?: 'full' | 'compact'
  className?: string
  /** Returns the data URL of a local image. Pass a stable function to avoid loading images again. */
  resolveImage?: ResolveImage
  /** Opens a link that is not a web address. */
  onOpenPath?: (path: string) => void
}

export function MarkdownRenderer({ variant = 'full', className, ...props }: MarkdownRendererProps) {
  const isFull = variant === 'full'
  return (
    <div className={cn('markdown', !isFull && 'markdown-compact', className)}>
      {isFull ? <FullDocument {...props} /> : <CompactDocument {...props} />}
    </div>
  )
}

/** Passes the handlers for local images and links to the rendered elements. */
const Ways = createContext<Pick<MarkdownRendererProps, 'resolveImage' | 'onOpenPath'>>({})

type DocumentProps = Omit<MarkdownRendererProps, 'variant' | 'className'>

const FULL_COMPONENTS: Components = {
  a: Link,
  img: Picture,
  input: ({ checked }) => <input type="checkbox" disabled checked={checked} aria-label={checked ? 'Done' : 'To do'} />,
  table: ({ children }) => (
    <div className="overflow-x-auto">
      <table>{children}</table>
    </div>
  ),
}

function FullDocument({ content, resolveImage, onOpenPath }: DocumentProps) {
  const document = useDocument(content)
  const tree = document && 'tree' in document ? document.tree : undefined
  // Replaces the (empty) content that `ReactMarkdown` would parse itself.
  const rehypePlugins = useMemo(() => [() => () => tree], [tree])
  const ways = useMemo(() => ({ resolveImage, onOpenPath }), [resolveImage, onOpenPath])
  if (!document) {
    return (
      <p role="status" className="animate-late text-foreground-passive">
        Loading…
      </p>
    )
  }
  if ('failure' in document) {
    return <p role="alert">{`This text cannot be shown as a page. ${document.failure}.`}</p>
  }
  return (
    <Ways value={ways}>
      <ReactMarkdown rehypePlugins={rehypePlugins} components={FULL_COMPONENTS} urlTransform={keepPictures} />
    </Ways>
  )
}

/** Headings are one level lower, because the dialog has its own title. */
const COMPACT_COMPONENTS: Components = {
  a: Link,
  h1: ({ children }) => <h2>{children}</h2>,
  h2: ({ children }) => <h3>{children}</h3>,
  h3: ({ children }) => <h4>{children}</h4>,
}

function CompactDocument({ content }: DocumentProps) {
  return (
    <ReactMarkdown
      remarkPlugins={[remarkGfm]}
      rehypePlugins={[[rehypeSanitize, sanitizeSchema]]}
      components={COMPACT_COMPONENTS}
    >
      {content}
    </ReactMarkdown>
  )
}

function keepPictures(url: string, key: string): string {
  return key === 'src' && /^data:image\//i.test(url) ? url : defaultUrlTransform(url)
}

function Picture({ src = '', alt = '' }: ComponentProps<'img'>) {
  const { resolveImage } = use(Ways)
  if (/^data:/i.test(src)) return <DrawnImage src={src} alt={alt} />
  if (!resolveImage || src === '' || /^https?:/i.test(src)) return <img src={src || undefined} alt={alt} />
  return <ResolvedImage src={src} alt={alt} resolve={resolveImage} />
}

/** Scrolls to an element of the document and focuses it, so that the Tab key continues from there. */
function goTo(place: Element | undefined): void {
  if (!(place instanceof HTMLElement)) return
  place.scrollIntoView({ block: 'start' })
  place.tabIndex = -1
  place.focus({ preventScroll: true })
}

/** Opens web addresses in the person's own browser. */
function Link({ href = '', id, name, children }: ComponentProps<'a'> & { name?: string }) {
  const { onOpenPath } = use(Ways)
  // An anchor without `href` is only a target for other links.
  if (href === '') return <span id={id ?? name}>{children}</span>
  const isWeb = /^https?:\/\//i.test(href)
  const isPath = onOpenPath !== undefined && !/^([a-z][a-z\d+.-]*:|\/\/|#)/i.test(href)
  return (
    <a
      id={id}
      href={href}
      target="_blank"
      rel="noopener noreferrer"
      onClick={event => {
        const isAnchor = href.startsWith('#')
        if (!isWeb && !isPath && !isAnchor) return
        event.preventDefault()
        if (isAnchor) goTo(findAnchor(event.currentTarget.closest('.markdown')!, href))
        else if (isPath) onOpenPath(href)
        else rpc.app.openExternal(href).catch(() => {})
      }}
    >
      {children}
    </a>
  )
}
