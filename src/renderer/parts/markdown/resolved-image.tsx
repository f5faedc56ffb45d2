import { useEffect, useState } from 'react'

import { DrawnImage } from '../drawings/index.ts'

/** Returns a data URL, or null if the image can't be read. */
export type ResolveImage = (src: string) => Promise<string | null>

interface ResolvedImageProps {
  src: string
  alt: string
  resolve: ResolveImage
}

export function ResolvedImage({ src, alt, resolve }: ResolvedImageProps) {
  const [answer, setAnswer] = useState<string | null>()
  useEffect(() => {
    let isWanted = true
    const take = (url: string | null) => isWanted && setAnswer(url)
    resolve(src).then(take, () => take(null))
    return () => {
      isWanted = false
    }
  }, [src, resolve])
  if (answer) return <DrawnImage src={answer} alt={alt} />
  return (
    <span className="text-small text-foreground-muted">
      {answer === undefined ? 'Loading image...' : `[Image not found: ${src}]`}
    </span>
  )
}
