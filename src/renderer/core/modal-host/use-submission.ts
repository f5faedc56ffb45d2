import { useRef, useState } from 'react'

import { errorMessage } from '#shared/error-message.ts'

/** For a dialog that stays open while its request runs, and shows the error when it fails. */
export function useSubmission() {
  const [isSubmitting, setSubmitting] = useState(false)
  const [error, setError] = useState<string>()
  const isRunning = useRef(false)

  /** Ignored while a request is running, so that a second click does nothing. */
  async function submit(request: () => Promise<void>): Promise<void> {
    if (isRunning.current) return
    isRunning.current = true
    setSubmitting(true)
    setError(undefined)
    try {
      await request()
    } catch (reason) {
      setError(errorMessage(reason) || 'An error occurred')
    } finally {
      isRunning.current = false
      setSubmitting(false)
    }
  }
  return { isSubmitting, error, submit, clearError: () => setError(undefined) }
}
