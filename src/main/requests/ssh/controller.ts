import { createRPCController } from '#shared/rpc.ts'
import type { InstalledAgent, SshConnectionConfig } from '#shared/ssh.ts'

import { sshController as connections } from '../../host/ssh/index.ts'
import { installAgent, whyNoAgent } from './install-agent.ts'

export const sshController = createRPCController({
  ...connections,
  /** Whether there is an agent for hosts, which runs automations there while this computer is off. */
  offersAgent: (): boolean => whyNoAgent() === undefined,
  installAgent: (config: SshConnectionConfig, connectionId: string): Promise<InstalledAgent> =>
    installAgent(config, connectionId),
})
