import { useRef, useState } from 'react'

import { errorMessage } from '#shared/error-message.ts'

/** For a dialog that waits for what it asked for, and stays open with the reason when that fails. */
export function useSubmission() {
  const [isSubmitting, setSubmitting] = useState(false)
  const [error, setError] = useState<string>()
  const isRunning = useRef(false)

  /** Does nothing while a request runs: a second press must not do things twice. */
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
