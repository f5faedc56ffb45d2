import { dependencies } from '../dependencies/index.ts'
import { navigation, navigationHistory } from '../navigation/index.ts'
import { sshConnections } from '../ssh-connections/index.ts'
import { snapshotRegistry } from '../view-state/index.ts'
import type { ProjectManagerStore, SidebarStore } from './project-stores.ts'

/** The root of the window's stores. A store reaches its neighbours by their own modules; this is for screens. */
export class AppState {
  readonly snapshots = snapshotRegistry
  /** With the sidebar over them. Absent until these stores are built. */
  readonly projects?: ProjectManagerStore
  readonly sidebar?: SidebarStore
  readonly history = navigationHistory
  readonly navigation = navigation
  readonly dependencies = dependencies
  readonly sshConnections = sshConnections

  /** Once, at the start of the window. */
  start(): void {
    const { snapshots, sidebar } = this
    snapshots.register('navigation', () => this.navigation.snapshot)
    if (sidebar) snapshots.register('sidebar', () => sidebar.snapshot)
    this.dependencies.start()
    this.sshConnections.start()
  }
}

export const appState = new AppState()
