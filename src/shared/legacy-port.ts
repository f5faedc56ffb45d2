/** Where older data comes from: "v0" is the first generation of the program, "v1-beta" the previous version. */
export type LegacySource = 'v0' | 'v1-beta'

/** How the import has ended. There is at most one. */
export type LegacyPortStatus = 'wiped-beta' | 'kept-beta' | 'skipped-legacy' | 'no-legacy-file' | 'completed'

export interface LegacyPortState {
  hasLegacyDb: boolean
  hasBetaDb: boolean
  hasImportSources: boolean
  /** Null until an import has ended. */
  portStatus: LegacyPortStatus | null
  hasExistingData: boolean
}

/** A project of an older or the current database, as far as it is compared. */
export interface ProjectInfo {
  id: string
  /** Two projects with the same key are the same folder on the same machine. */
  identityKey: string
  kind: 'local' | 'ssh'
  name: string
  path: string
  taskCount: number
  updatedAt: string | null
  sshConnectionId: string | null
  gitRemoteKeys: string[]
}

/** A project that exists in both sources. */
export interface ProjectConflict {
  /** The person's choice is given for this key. Several conflicts can share one. */
  identityKey: string
  kind: 'local' | 'ssh'
  v0: ProjectInfo
  v1Beta: ProjectInfo
}

interface SourcePreview {
  /** The source's file exists. */
  available: boolean
  projects: number
  tasks: number
  /** Why the file could not be read. It then seems to have nothing. */
  problem?: string
}

export interface LegacyPortPreview {
  sources: { v0: SourcePreview; v1Beta: SourcePreview }
  /** Empty unless both sources exist. */
  conflicts: ProjectConflict[]
  /** Those of "v0". */
  projects: number
  tasks: number
}

export interface ImportRequest {
  /** Without any, all data is wiped. */
  sources?: LegacySource[]
  /** By the conflicts' keys: the source whose project is kept. */
  conflictChoices?: Record<string, LegacySource>
}

export type ImportResult = { success: true } | { success: false; error: string }
