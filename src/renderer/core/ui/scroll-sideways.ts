import type { WheelEvent } from 'react'

/** Scrolls a row that is wider than its place with any wheel, since most mice have none for this direction. */
export function scrollSideways({ deltaX, deltaY, currentTarget }: WheelEvent<HTMLElement>): void {
  if (deltaX === 0) currentTarget.scrollBy(deltaY, 0)
}
