import { useRef, useState } from 'react'

import { errorMessage } from '#shared/error-message.ts'
import type { ConnectionTestResult, CoreDepsStatus, SshConnectionConfig } from '#shared/ssh.ts'

import { sshConnections } from '../../core/ssh-connections/index.ts'

/** The results of checking a host. Each part is undefined until it has started. */
export interface HostCheck {
  test?: 'running' | ConnectionTestResult
  dependencies?: 'running' | 'failed' | CoreDepsStatus
  preparation?: 'running' | { success: boolean; output: string }
  /** Stays undefined if there is no agent for hosts. It waits until the host has what it needs. */
  agent?: 'waiting' | 'running' | { success: boolean; output: string }
}

/** Tests and prepares a host. Late answers of an earlier test are ignored. The agent gets the id of the connection. */
export function useHostCheck(connectionId: string) {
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
    const [dependencies, offersAgent] = await Promise.all([
      sshConnections.probeCoreDeps(config).catch(() => 'failed' as const),
      sshConnections.offersAgent().catch(() => false),
    ])
    if (!show({ dependencies, agent: offersAgent ? 'waiting' : undefined }) || !offersAgent) return
    const isReady = dependencies !== 'failed' && dependencies.node.status === 'ok' && dependencies.git.status === 'ok'
    if (isReady) await installAgent(config)
  }

  async function installAgent(config: SshConnectionConfig): Promise<void> {
    const show = begin()
    show({ agent: 'running' })
    const answer = await sshConnections
      .installAgent(config, connectionId)
      .catch((error: unknown) => ({ success: false, output: errorMessage(error) }))
    show({ agent: answer })
  }

  async function prepare(config: SshConnectionConfig): Promise<void> {
    const show = begin()
    show({ preparation: 'running' })
    const answer = await sshConnections
      .installCoreDeps(config)
      .catch((error: unknown) => ({ success: false, output: errorMessage(error) }))
    if (show({ preparation: answer }) && answer.success && check.agent) await installAgent(config)
  }

  return { check, reset, test, prepare, installAgent }
}
