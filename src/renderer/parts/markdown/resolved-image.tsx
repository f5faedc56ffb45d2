import { useEffect, useState } from 'react'

import { whileVisible } from '../../core/resource/index.ts'
import { DrawnImage } from '../drawings/index.ts'

/** How often a missing image is looked for. */
const LOOK_MS = 3000

/** Returns a data URL, or null if the image can't be read. */
export type ResolveImage = (src: string) => Promise<string | null>

interface ResolvedImageProps {
  src: string
  alt: string
  resolve: ResolveImage
}

export function ResolvedImage({ src, alt, resolve }: ResolvedImageProps) {
  const [answer, setAnswer] = useState<string | null>()
  const isMissing = answer === null
  useEffect(() => {
    let isWanted = true
    const take = (url: string | null) => isWanted && setAnswer(url)
    const look = () => void resolve(src).then(take, () => take(null))
    look()
    // Agents often write a picture after the text that shows it.
    const lookAgain = () => {
      const timer = setInterval(look, LOOK_MS)
      return () => clearInterval(timer)
    }
    const stop = isMissing ? whileVisible(lookAgain) : undefined
    return () => {
      isWanted = false
      stop?.()
    }
  }, [src, resolve, isMissing])
  if (answer) return <DrawnImage src={answer} alt={alt} />
  return (
    <span className="text-small text-foreground-muted">
      {answer === undefined ? 'Loading image...' : `[Image not found: ${src}]`}
    </span>
  )
}
