import { useEffect, useLayoutEffect, useRef, useState } from 'react'

import { errorMessage } from '#shared/error-message.ts'

import { FailedState } from '../../core/ui/index.ts'
import type { Lease, MonacoPool } from './monaco-pool.ts'

interface Borrowed<Editor> {
  /** Absent until there is one. */
  lease?: Lease<Editor>
  failure?: string
  retry: () => void
}

/** Borrows an editor for as long as the caller is shown. `EditorPlace` puts it into the page. */
export function useLease<Editor>(pool: MonacoPool<Editor>): Borrowed<Editor> {
  const [state, setState] = useState<Pick<Borrowed<Editor>, 'lease' | 'failure'>>({})
  const [attempt, setAttempt] = useState(0)
  useEffect(() => {
    let isGone = false
    let lease: Lease<Editor> | undefined
    const borrow = async () => {
      const arrived = await pool.lease()
      if (isGone) {
        pool.release(arrived)
        return
      }
      lease = arrived
      setState({ lease })
    }
    borrow().catch((error: unknown) => setState({ failure: errorMessage(error) }))
    return () => {
      isGone = true
      setState({})
      if (lease) pool.release(lease)
    }
  }, [pool, attempt])
  return { ...state, retry: () => setAttempt(attempt + 1) }
}

export function EditorPlace({ lease, failure, retry }: Borrowed<{ layout(): void }>) {
  const place = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (!lease) return
    place.current?.append(lease.element)
    lease.editor.layout()
  }, [lease])
  if (failure === undefined) return <div ref={place} className="size-full" />
  return <FailedState label="The code editor could not be loaded" description={failure} onRetry={retry} />
}
