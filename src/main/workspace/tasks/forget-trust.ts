import { homedir } from 'node:os'

import { claudeTrustService } from '../../agents/trust/index.ts'
import { log } from '../../core/log/index.ts'
import { SshFileSystem } from '../../host/fs/index.ts'
import { openMachine, type OpenProject } from '../workspaces/index.ts'

/** Agents ask again about a removed folder, since the branch of somebody else may get one with the same name. */
export async function forgetTrust({ defaultWorkspaceType: type }: OpenProject, folder: string): Promise<void> {
  try {
    if (type.kind === 'local') await claudeTrustService.forgetLocal(folder, homedir())
    else {
      const { proxy, connectionId } = type
      const host = { connectionId, ctx: openMachine(type), remoteFs: new SshFileSystem(proxy, '/') }
      await claudeTrustService.forgetSsh(folder, host)
    }
  } catch (error) {
    log.warn('Failed to take back the trust in a removed folder', { folder, error: String(error) })
  }
}
