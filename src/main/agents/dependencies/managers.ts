import type { EventEmitter } from '#shared/event-emitter.ts'

import { LocalExecutionContext, SshExecutionContext } from '../../host/exec/index.ts'
import { addNewUserFolders, isUserEnvKnown } from '../../host/shell-env/index.ts'
import type { SshClientProxy } from '../../host/ssh/index.ts'
import { DependencyManager } from './dependency-manager.ts'
import { sshInstallRunner } from './install.ts'

interface Options {
  events: Pick<EventEmitter, 'emit'>
  connect: (connectionId: string) => Promise<SshClientProxy>
}

/** One manager for this machine, and one for each SSH host that somebody has asked about. */
export class DependencyManagers {
  readonly local: DependencyManager
  readonly #options: Options
  readonly #remote = new Map<string, Promise<DependencyManager>>()

  constructor(options: Options) {
    this.#options = options
    this.local = new DependencyManager(new LocalExecutionContext(), {
      events: options.events,
      findNewFolders: addNewUserFolders,
      isPathKnown: async () => isUserEnvKnown(),
    })
  }

  /** Fails when there is no manager for the host yet and it cannot be reached. */
  async get(connectionId?: string): Promise<DependencyManager> {
    if (!connectionId) return this.local
    const known = this.#remote.get(connectionId)
    if (known) return known
    const manager = this.#create(connectionId)
    this.#remote.set(connectionId, manager)
    manager.catch(() => this.#remote.delete(connectionId))
    return manager
  }

  /** Call this when the person has changed the commands of agents. */
  followCommands(): void {
    for (const manager of [this.local, ...this.#remote.values()]) {
      // A host that could not be reached is asked again later.
      Promise.resolve(manager).then(
        each => each.probeChanged(),
        () => {},
      )
    }
  }

  async #create(connectionId: string): Promise<DependencyManager> {
    const { events, connect } = this.#options
    const proxy = await connect(connectionId)
    return new DependencyManager(new SshExecutionContext(proxy), {
      events,
      connectionId,
      runInstall: sshInstallRunner(proxy),
      findNewFolders: () => proxy.renewRemoteShellProfile(),
      isPathKnown: async () => (await proxy.getRemoteShellProfile()).isWhole,
    })
  }
}
