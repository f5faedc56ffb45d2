import { lastName } from '#shared/paths.ts'

import { DrawnImage } from '../../parts/drawings/index.ts'
import { useZoom, ZoomBar } from '../zoom/index.ts'

const MIN_ZOOM = 0.1
const MAX_ZOOM = 5

interface ImageViewProps {
  path: string
  source: string
  /** Called if the source is not an image. */
  onError: () => void
}

/** An image that can be zoomed. */
export function ImageView({ path, source, onError }: ImageViewProps) {
  const zoom = useZoom(path, MIN_ZOOM, MAX_ZOOM)
  const name = lastName(path)
  return (
    <div className="flex size-full flex-col">
      <div
        ref={zoom.ref}
        data-zooms
        role="group"
        aria-label={name}
        // It scrolls, and takes the keys that zoom.
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
        tabIndex={0}
        className="flex min-h-0 flex-1 overflow-auto p-6 focus-visible:-outline-offset-2"
        onKeyDown={zoom.onKeyDown}
      >
        <DrawnImage
          src={source}
          alt={name}
          className="m-auto max-w-none"
          style={{ zoom: zoom.zoom }}
          onError={onError}
        />
      </div>
      <ZoomBar {...zoom} />
    </div>
  )
}
