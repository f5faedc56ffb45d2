import './markdown.css'
import { createContext, use, useMemo, type ComponentProps } from 'react'
import ReactMarkdown, { defaultUrlTransform, type Components } from 'react-markdown'

import { rpc } from '../../core/rpc/index.ts'
import { Checkbox, cn } from '../../core/ui/index.ts'
import { DrawnImage } from '../drawings/index.ts'
import { findAnchor } from './anchors.ts'
import { ResolvedImage, type ResolveImage } from './resolved-image.tsx'
import { useDocument } from './use-document.ts'

interface MarkdownRendererProps {
  content: string
  /**
   * "compact" is for short texts of strangers in dialogs. It supports no HTML and no code colours, and shows only
   * pictures from GitHub, because any other server would learn who looks at them.
   */
  variant?: 'full' | 'compact'
  className?: string
  /** Returns the data URL of a local image. Pass a stable function to avoid loading images again. */
  resolveImage?: ResolveImage
  /** Opens a link that is not a web address. */
  onOpenPath?: (path: string) => void
}

/** Passes the handlers for local images and links to the rendered elements. */
const Ways = createContext<Pick<MarkdownRendererProps, 'resolveImage' | 'onOpenPath'>>({})

const COMPONENTS: Components = {
  a: Link,
  input: ({ checked }) => (
    <Checkbox
      disabled
      checked={checked ?? false}
      aria-label={checked ? 'Done' : 'To do'}
      className="mr-2 inline-flex align-[-3px] data-disabled:opacity-100"
    />
  ),
  table: ({ children }) => (
    <div className="overflow-x-auto">
      <table>{children}</table>
    </div>
  ),
}

const FULL_COMPONENTS: Components = { ...COMPONENTS, img: Picture }

/** Headings are one level lower, because the dialog has its own title. */
const COMPACT_COMPONENTS: Components = {
  ...COMPONENTS,
  img: GitHubPicture,
  h1: ({ children }) => <h2>{children}</h2>,
  h2: ({ children }) => <h3>{children}</h3>,
  h3: ({ children }) => <h4>{children}</h4>,
}

export function MarkdownRenderer(props: MarkdownRendererProps) {
  const { content, variant = 'full', className, resolveImage, onOpenPath } = props
  const isFull = variant === 'full'
  const document = useDocument({ text: content, isFull })
  const tree = document && 'tree' in document ? document.tree : undefined
  // Replaces the (empty) content that `ReactMarkdown` would parse itself.
  const rehypePlugins = useMemo(() => [() => () => tree], [tree])
  const ways = useMemo(() => ({ resolveImage, onOpenPath }), [resolveImage, onOpenPath])
  return (
    <div className={cn('markdown', !isFull && 'markdown-compact', className)}>
      {!document && (
        <p role="status" className="animate-late text-foreground-passive">
          Loading…
        </p>
      )}
      {document && 'failure' in document && (
        <p role="alert">{`This text cannot be shown as a page. ${document.failure}.`}</p>
      )}
      {tree && (
        <Ways value={ways}>
          <ReactMarkdown
            rehypePlugins={rehypePlugins}
            components={isFull ? FULL_COMPONENTS : COMPACT_COMPONENTS}
            urlTransform={keepPictures}
          />
        </Ways>
      )}
    </div>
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

const GITHUB_HOST = /^https:\/\/(github\.com|[\w-]+\.githubusercontent\.com)\//i

/** Other pictures are only named. */
function GitHubPicture({ src = '', alt = '' }: ComponentProps<'img'>) {
  if (/^data:/i.test(src)) return <DrawnImage src={src} alt={alt} />
  return GITHUB_HOST.test(src) ? <img src={src} alt={alt} /> : <span>{alt}</span>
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
