import type { DependencyCategory, DependencyInstallError, DependencyState } from '#shared/dependencies.ts'
import type { Result } from '#shared/result.ts'
import { createRPCController } from '#shared/rpc.ts'

import type { DependencyManager } from './dependency-manager.ts'

/** Without a `connectionId`, the handlers ask about this machine. */
export function createDependenciesController(getManager: (connectionId?: string) => Promise<DependencyManager>) {
  return createRPCController({
    async getAll(connectionId?: string): Promise<Record<string, DependencyState>> {
      return Object.fromEntries((await getManager(connectionId)).getAll())
    },
    async get(id: string, connectionId?: string): Promise<DependencyState | undefined> {
      return (await getManager(connectionId)).get(id)
    },
    async getByCategory(category: DependencyCategory, connectionId?: string): Promise<DependencyState[]> {
      return (await getManager(connectionId)).getByCategory(category)
    },
    async probe(id: string, connectionId?: string): Promise<DependencyState> {
      return (await getManager(connectionId)).probe(id)
    },
    async probeAll(connectionId?: string): Promise<void> {
      await (await getManager(connectionId)).probeAll()
    },
    async probeCategory(category: DependencyCategory, connectionId?: string): Promise<void> {
      await (await getManager(connectionId)).probeCategory(category)
    },
    async install(id: string, connectionId?: string): Promise<Result<DependencyState, DependencyInstallError>> {
      return (await getManager(connectionId)).install(id)
    },
  })
}
