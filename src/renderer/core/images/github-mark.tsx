import github from './logos/github.svg?raw'
import { logo } from './marks.ts'

// In a module of its own, because the home screen needs it at once and all other pictures can load later.
const MARKUP = { __html: logo('currentColor', github) }

/** Drawn in the colour of the text. */
export function GitHubMark({ className = '' }: { className?: string }) {
  return <span aria-hidden className={`block shrink-0 *:fill-current ${className}`} dangerouslySetInnerHTML={MARKUP} />
}
