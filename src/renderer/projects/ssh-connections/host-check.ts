import { useRef, useState } from 'react'

import { errorMessage } from '#shared/error-message.ts'
import type { ConnectionTestResult, CoreDepsStatus, SshConnectionConfig } from '#shared/ssh.ts'

import { sshConnections } from '../../core/ssh-connections/index.ts'

/** What is known of a host that is being described. Each part is absent until it was begun. */
export interface HostCheck {
  test?: 'running' | ConnectionTestResult
  dependencies?: 'running' | 'failed' | CoreDepsStatus
  preparation?: 'running' | { success: boolean; output: string }
}

/** Tries a host, and prepares it. What an earlier try answers late is dropped. */
export function useHostCheck() {
  const [check, setCheck] = useState<HostCheck>({})
  const latest = useRef(0)

  function reset(): void {
    latest.current++
    setCheck({})
  }

  /** Shows the parts that come in as long as the host is the same. */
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
