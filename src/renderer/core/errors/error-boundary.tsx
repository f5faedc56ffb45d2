import { Component, useEffect, type ErrorInfo, type ReactNode } from 'react'

import { stopAsking } from '../focus/index.ts'
import { modalStore } from '../modals/index.ts'
import { Button } from '../ui/index.ts'
import { snapshotRegistry } from '../view-state/index.ts'
import { errorTracking } from './error-tracking.ts'

/** Fills the window when nothing else can be rendered. */
export function ErrorFallback({ message, onReload }: { message: string; onReload: () => void }) {
  // All keys would still be for the dialog that was open, or for the place that the person waited for.
  useEffect(() => {
    modalStore.closeModal()
    stopAsking()
  }, [])
  return (
    <div role="alert" className="flex h-full items-center justify-center bg-background-1 p-6">
      <div className="flex max-h-full max-w-lg min-w-0 flex-col items-center gap-2 text-center">
        <h1 className="text-title font-medium">Something went wrong</h1>
        <p className="min-h-0 overflow-y-auto wrap-anywhere whitespace-pre-wrap text-foreground-muted">{message}</p>
        <Button className="mt-4" autoFocus onClick={onReload}>
          Reload
        </Button>
      </div>
    </div>
  )
}

/** Deletes the saved view state before reloading, because it may have caused the error and would cause it again. */
function startAfresh(): void {
  void snapshotRegistry
    .reset()
    .catch(() => {})
    .then(() => location.reload())
}

interface Props {
  children: ReactNode
  componentName?: string
}

/** Shows `ErrorFallback` when its children fail to render. */
export class ErrorBoundary extends Component<Props, { error: Error | null }> {
  override state: { error: Error | null } = { error: null }

  static getDerivedStateFromError(error: unknown): { error: Error } {
    return { error: error instanceof Error ? error : new Error(String(error)) }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    errorTracking.captureComponentError(error, this.props.componentName ?? 'App', {
      component_stack: componentStack,
      error_boundary: true,
      severity: 'critical',
    })
  }

  override render(): ReactNode {
    const { error } = this.state
    if (!error) return this.props.children
    return <ErrorFallback message={error.message || 'An unexpected error occurred.'} onReload={startAfresh} />
  }
}
