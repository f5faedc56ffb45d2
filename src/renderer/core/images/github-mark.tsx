import { getIconMarkup } from './images.ts'

/** In the colour of the text. */
export function GitHubMark({ className = '' }: { className?: string }) {
  const markup = { __html: getIconMarkup('Github.svg') ?? '' }
  return <span aria-hidden className={`block shrink-0 *:fill-current ${className}`} dangerouslySetInnerHTML={markup} />
}
