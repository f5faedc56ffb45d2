import github from 'simple-icons/icons/github.svg?raw'

import { logo } from './marks.ts'

// By itself: the home screen shows it, and all other pictures can come later.
const MARKUP = { __html: logo('currentColor', github) }

/** In the colour of the text. */
export function GitHubMark({ className = '' }: { className?: string }) {
  return <span aria-hidden className={`block shrink-0 *:fill-current ${className}`} dangerouslySetInnerHTML={MARKUP} />
}
