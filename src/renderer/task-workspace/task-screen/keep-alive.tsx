import { Activity, Suspense, useState, type ReactNode } from 'react'

/** Begins when it is first shown. From then on it stays as it is, and does nothing while it is hidden. */
export function KeepAlive({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  const [hasBegun, setHasBegun] = useState(isShown)
  if (isShown && !hasBegun) setHasBegun(true)
  return (
    (isShown || hasBegun) && (
      <Activity mode={isShown ? 'visible' : 'hidden'}>
        <Suspense>{children}</Suspense>
      </Activity>
    )
  )
}
