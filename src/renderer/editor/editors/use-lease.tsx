import { useEffect, useLayoutEffect, useRef, useState } from 'react'

import { errorMessage } from '#shared/error-message.ts'

import { FailedState } from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import type { Lease, MonacoPool } from './monaco-pool.ts'

interface Borrowed<Editor> {
  /** Undefined until an editor is available. */
  lease?: Lease<Editor>
  failure?: string
  retry: () => void
}

/** Uses an editor while the component is mounted. `EditorPlace` adds it to the page. */
export function useLease<Editor>(pool: MonacoPool<Editor>): Borrowed<Editor> {
  const [{ lease, failure }, setState] = useState<Pick<Borrowed<Editor>, 'lease' | 'failure'>>({})
  const hasFailed = failure !== undefined
  useEffect(() => {
    // The error is shown with a button to retry.
    if (hasFailed) return undefined
    let isGone = false
    let borrowed: Lease<Editor> | undefined
    const borrow = async () => {
      const arrived = await pool.lease()
      if (isGone) {
        pool.release(arrived)
        return
      }
      borrowed = arrived
      setState({ lease: arrived })
    }
    borrow().catch((error: unknown) => setState({ failure: errorMessage(error) }))
    return () => {
      isGone = true
      if (!borrowed) return
      setState({})
      pool.release(borrowed)
    }
  }, [pool, hasFailed])
  return { lease, failure, retry: () => setState({}) }
}

interface EditorPlaceProps extends Borrowed<{ layout(): void }> {
  /** True until there is a text to show. */
  isLoading: boolean
}

export function EditorPlace({ lease, failure, retry, isLoading }: EditorPlaceProps) {
  const { taskView } = useProvisionedTask()
  const place = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (!lease) return
    place.current?.append(lease.element)
    lease.editor.layout()
  }, [lease])
  if (failure !== undefined)
    return <FailedState label="The code editor could not be loaded" description={failure} onRetry={retry} />
  return (
    <div className="relative size-full">
      <div ref={place} className="size-full" />
      {(isLoading || !lease) && (
        <p
          role="status"
          className="absolute inset-0 animate-late p-4 text-foreground-passive"
          // A click into the text that is still loading.
          onMouseDown={() => taskView.visit('main')}
        >
          Loading…
        </p>
      )}
    </div>
  )
}
