import { useEffect, useRef, useState } from 'react'

import { errorMessage } from '#shared/error-message.ts'
import type { ImportRequest } from '#shared/legacy-port.ts'

import { log } from '../../core/log/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { appState } from '../../stores/app-state/index.ts'

/** How long the bar moves at least. */
const PROGRESS_DURATION_MS = 4000
/** How long the full bar is shown. */
const COMPLETE_DELAY_MS = 1000

const sleep = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

/** Replaces the data, and calls `onComplete` when that is done. */
export function useImport(onComplete: () => void) {
  const [running, setRunning] = useState<'import' | 'fresh'>()
  const [problem, setProblem] = useState<string>()
  const isShown = useRef(true)
  useEffect(() => {
    isShown.current = true
    return () => void (isShown.current = false)
  }, [])

  const run = async (kind: 'import' | 'fresh', request: ImportRequest) => {
    setProblem(undefined)
    setRunning(kind)
    const isBarFull = kind === 'import' ? sleep(PROGRESS_DURATION_MS) : undefined
    const failure = await replaceData(request)
    if (failure !== undefined) {
      setProblem(failure || (kind === 'import' ? 'Import failed' : 'Start fresh failed'))
      setRunning(undefined)
      return
    }
    if (isBarFull) {
      await isBarFull
      await sleep(COMPLETE_DELAY_MS)
    }
    if (isShown.current) onComplete()
  }
  return {
    isImporting: running === 'import',
    isBusy: running !== undefined,
    progress: useProgress(running === 'import'),
    problem,
    importData: (request: ImportRequest) => run('import', request),
    startFresh: () => run('fresh', { sources: [] }),
  }
}

/** Returns the reason of a failure, which can be empty. */
async function replaceData(request: ImportRequest): Promise<string | undefined> {
  try {
    const answer = await rpc.legacyPort.runImport(request)
    if (!answer.success) return answer.error
  } catch (error) {
    return errorMessage(error)
  }
  const { projects, sidebar, sshConnections } = appState
  sshConnections.connectionsResource.invalidate()
  await projects.loadNew().catch((error: unknown) => log.warn('Failed to load the imported projects', error))
  sidebar.expandAllProjects()
  return undefined
}

/** Per cent of the time that the bar takes. */
function useProgress(isRunning: boolean): number {
  const [progress, setProgress] = useState(0)
  useEffect(() => {
    if (!isRunning) return undefined
    const start = performance.now()
    const update = () =>
      setProgress(Math.min(Math.round(((performance.now() - start) / PROGRESS_DURATION_MS) * 100), 100))
    update()
    const timer = setInterval(update, 100)
    return () => clearInterval(timer)
  }, [isRunning])
  return progress
}
