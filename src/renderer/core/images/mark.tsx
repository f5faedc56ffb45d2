import { logo } from './marks.ts'

/** Makes a component of a logo, which is drawn in the colour of the text. */
export function createMark(icon: string) {
  const markup = { __html: logo('currentColor', icon) }
  return function Mark({ className = '' }: { className?: string }) {
    return (
      <span aria-hidden className={`block shrink-0 *:fill-current ${className}`} dangerouslySetInnerHTML={markup} />
    )
  }
}
