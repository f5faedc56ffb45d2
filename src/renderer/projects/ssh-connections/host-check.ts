import { useRef, useState } from 'react'

import { errorMessage } from '#shared/error-message.ts'
import type { ConnectionTestResult, CoreDepsStatus, SshConnectionConfig } from '#shared/ssh.ts'

import { sshConnections } from '../../core/ssh-connections/index.ts'

/** The results of checking a host. Each part is undefined until it has started. */
export interface HostCheck {
  test?: 'running' | ConnectionTestResult
  dependencies?: 'running' | 'failed' | CoreDepsStatus
  preparation?: 'running' | { success: boolean; output: string }
}

/** Tests and prepares a host. Late answers of an earlier test are ignored. */
export function useHostCheck() {
  const [check, setCheck] = useState<HostCheck>({})
  const latest = useRef(0)

  function reset(): void {
    latest.current++
    setCheck({})
  }

  /** Returns a function that adds results, until the host is changed. */
  function begin(): (part: HostCheck) => boolean {
    const run = latest.current
    return part => {
      if (run !== latest.current) return false
      setCheck(known => ({ ...known, ...part }))
      return true
    }
  }

  async function test(config: SshConnectionConfig, needsDependencies: boolean): Promise<void> {
    reset()
    const show = begin()
    show({ test: 'running' })
    const answer = await sshConnections
      .testConnection(config)
      .catch((error: unknown) => ({ success: false as const, error: errorMessage(error), debugLogs: [] }))
    if (!show({ test: answer }) || !answer.success || !needsDependencies) return
    show({ dependencies: 'running' })
    show({ dependencies: await sshConnections.probeCoreDeps(config).catch(() => 'failed' as const) })
  }

  async function prepare(config: SshConnectionConfig): Promise<void> {
    const show = begin()
    show({ preparation: 'running' })
    const answer = await sshConnections
      .installCoreDeps(config)
      .catch((error: unknown) => ({ success: false, output: errorMessage(error) }))
    show({ preparation: answer })
  }

  return { check, reset, test, prepare }
}
