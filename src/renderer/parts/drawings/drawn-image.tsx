import { useMemo, type ComponentProps } from 'react'

import { isTooComplex } from './shapes.ts'

/** An image from a data URL, which may be a stranger's. A drawing that would stop the window is not drawn. */
export function DrawnImage({ src, alt, ...props }: ComponentProps<'img'> & { src: string; alt: string }) {
  const isRefused = useMemo(() => isTooComplex(src), [src])
  if (isRefused) {
    return (
      <span className="m-auto text-small text-foreground-muted">This drawing has too many shapes to be shown.</span>
    )
  }
  return <img src={src} alt={alt} {...props} />
}
