import { dependencies } from '../../core/dependencies/index.ts'
import { navigation, navigationHistory } from '../../core/navigation/index.ts'
import { sshConnections } from '../../core/ssh-connections/index.ts'
import { snapshotRegistry } from '../../core/view-state/index.ts'
import { ProjectManagerStore } from '../projects/index.ts'
import { SidebarStore } from '../sidebar/index.ts'

/** The root of the window's stores, for use by screens. Stores import each other directly. */
export class AppState {
  readonly snapshots = snapshotRegistry
  readonly projects = new ProjectManagerStore()
  readonly sidebar = new SidebarStore(this.projects)
  readonly history = navigationHistory
  readonly navigation = navigation
  readonly dependencies = dependencies
  readonly sshConnections = sshConnections

  /** Call this once, when the window starts. */
  start(): void {
    this.snapshots.register('navigation', () => this.navigation.snapshot)
    this.snapshots.register('sidebar', () => this.sidebar.snapshot)
    this.dependencies.start()
    this.sshConnections.start()
  }
}

export const appState = new AppState()
