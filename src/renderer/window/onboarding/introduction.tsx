import { Play } from 'lucide-react'
import { useState } from 'react'

import { createGuestView } from '../../../shell/page/index.ts'
import { VIDEO_URL } from '../../core/maker/index.ts'
import { Spinner } from '../../core/ui/index.ts'
import { Drawing } from './drawing.tsx'
import windowDrawing from './window-drawing.svg?raw'

const TITLE = 'Introdução ao Tolvan'
const OVER_THE_DRAWING = 'absolute inset-0 flex size-full items-center justify-center bg-dim'

/** Without suggestions of other people's videos, and playing at once, since the person has just asked for it. */
function playerUrl(): string {
  const url = new URL(VIDEO_URL)
  const options = { rel: '0', modestbranding: '1', autoplay: '1' }
  for (const [name, value] of Object.entries(options)) url.searchParams.set(name, value)
  return url.href
}

/** An embedded view, since an isolated page shows nothing in a plain frame. */
function showPlayer(place: HTMLElement | null): () => void {
  const view = createGuestView(playerUrl(), 'introduction')
  view.element.title = TITLE
  Object.assign(view.element.style, { position: 'absolute', inset: 0, width: '100%', height: '100%' })
  place?.append(view.element)
  return () => view.element.remove()
}

/** A drawing of the window. If the build has a video, it plays over it. */
export function Introduction() {
  const [isPlaying, setPlaying] = useState(false)
  return (
    <div className="relative m-auto aspect-video w-[min(100%,520px,(100vh-372px)*1.78)] min-w-70 overflow-hidden rounded-panel border border-border-control">
      <Drawing markup={windowDrawing} />
      {VIDEO_URL && !isPlaying && (
        <button
          type="button"
          aria-label={TITLE}
          className={`${OVER_THE_DRAWING} focus-visible:-outline-offset-2`}
          onClick={() => setPlaying(true)}
        >
          <span className="rounded-full bg-accent-fill p-4 text-accent-foreground">
            <Play className="size-5 fill-current" />
          </span>
        </button>
      )}
      {isPlaying && (
        <div ref={showPlayer} className={`${OVER_THE_DRAWING} text-accent-foreground`}>
          <Spinner />
        </div>
      )}
    </div>
  )
}
