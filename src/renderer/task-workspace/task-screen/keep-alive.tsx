import { Activity, Suspense, useState, type ReactNode } from 'react'

/**
 * Mounts its children when they are first shown. After that it only hides them, and stops their effects while they are
 * hidden.
 */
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
