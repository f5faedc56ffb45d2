/*
 * Reads the projects of a first-generation or a current database into a common form, so that both
 * lists can be compared by identity key and git remote. Both readers first count the tasks and
 * build the fingerprints of the SSH connections, then go through the project rows and look these
 * up by id. The reader for the first generation returns rows without an id or a usable place
 * together with a reason, so one bad row does not stop the rest. The reader for the current tables
 * drops no rows.
 */
import { basename } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'

import type { ProjectInfo } from '#shared/legacy-port.ts'

import {
  gitRemoteIdentityKey,
  localProjectIdentityKey,
  makeSshFingerprint,
  normalizePort,
  sshProjectIdentityKey,
} from './identity-keys.ts'
import { readLegacyRows, toInteger, toTrimmedString, type LegacyRow } from './legacy-rows.ts'

/** A project of the first generation. */
export interface LegacyProject extends ProjectInfo {
  baseRef: string | null
  createdAt: string | null
  /** What its `path` column holds, also for a project on a host. */
  storedPath: string | undefined
}

/** A project that lacks what it takes to find its folder. */
export interface InvalidProject {
  /**
   * Undefined if the id itself is what the row lacks.
   */
  id: string | undefined
  reason: string
}

/**
 * Older schemas may lack some of these. Such a column is read as null, so the code below has to
 * cope with null in each of them.
 */
const PROJECT_COLUMNS = [
  'id',
  'name',
  'path',
  'base_ref',
  'git_remote',
  'github_repository',
  'is_remote',
  'remote_path',
  'ssh_connection_id',
  'created_at',
  'updated_at',
] as const

type ProjectRow = LegacyRow<(typeof PROJECT_COLUMNS)[number]>

export function readLegacyProjects(legacy: DatabaseSync): { projects: LegacyProject[]; invalid: InvalidProject[] } {
  const counts = countTasksByProject(legacy)
  const fingerprints = readSshFingerprints(legacy)
  const projects: LegacyProject[] = []
  const invalid: InvalidProject[] = []
  for (const row of readLegacyRows(legacy, 'projects', PROJECT_COLUMNS)) {
    const id = toTrimmedString(row.id)
    if (id === undefined) {
      invalid.push({ id, reason: 'invalid row (missing id)' })
      continue
    }
    const place = findPlace(row, fingerprints)
    // A text is the reason for a failure, and an object is the place.
    if (typeof place === 'string') {
      invalid.push({ id, reason: place })
      continue
    }
    projects.push({
      id,
      ...place,
      name: toTrimmedString(row.name) ?? pickDefaultProjectName(place.path, id),
      taskCount: counts.get(id) ?? 0,
      updatedAt: toTrimmedString(row.updated_at) ?? null,
      createdAt: toTrimmedString(row.created_at) ?? null,
      baseRef: toTrimmedString(row.base_ref) ?? null,
      gitRemoteKeys: keysOf([row.git_remote, row.github_repository]),
      storedPath: toTrimmedString(row.path),
    })
  }
  return { projects, invalid }
}

type Place = Pick<ProjectInfo, 'kind' | 'path' | 'identityKey' | 'sshConnectionId'>

/** Returns the reason if the project's folder cannot be told. */
function findPlace(row: ProjectRow, fingerprints: ReadonlyMap<string, string>): Place | string {
  // Null, 0 and a missing column all mean a local project. Only 1, as a number or a text, leads to
  // the SSH columns.
  if (toInteger(row.is_remote) !== 1) {
    const path = toTrimmedString(row.path)
    if (path === undefined) return 'local row with missing path'
    // The path stays as it was stored, apart from white space around it; only the key is
    // normalized for comparison.
    return { kind: 'local', path, identityKey: localProjectIdentityKey(path), sshConnectionId: null }
  }
  const path = toTrimmedString(row.remote_path)
  const sshConnectionId = toTrimmedString(row.ssh_connection_id)
  if (path === undefined || sshConnectionId === undefined) return 'SSH row missing remote_path/ssh_connection_id'
  const fingerprint = fingerprints.get(sshConnectionId)
  // This also happens if the connection exists but has no host or user name, since it then has no
  // fingerprint.
  if (fingerprint === undefined) return 'SSH row with unknown connection'
  return { kind: 'ssh', path, identityKey: sshProjectIdentityKey(fingerprint, path), sshConnectionId }
}

function pickDefaultProjectName(path: string, id: string): string {
  // The root folder has no last part: the path "/" with the id "abcdef123456" gives "Legacy
  // Project abcdef12".
  return basename(path) || `Legacy Project ${id.slice(0, 8)}`
}

/** The projects of a database with the current tables: the open one, or that of the previous version. */
export function readAppProjectInfos(database: DatabaseSync): ProjectInfo[] {
  const counts = countTasksByProject(database)
  const fingerprints = readSshFingerprints(database)
  const remotes = Map.groupBy(readLegacyRows(database, 'project_remotes', ['project_id', 'remote_url']), row =>
    String(row.project_id),
  )
  const columns = ['id', 'name', 'path', 'workspace_provider', 'ssh_connection_id', 'updated_at'] as const
  return readLegacyRows(database, 'projects', columns).map(row => {
    const id = String(row.id)
    // One column holds the path for both kinds here, while the first generation has `remote_path`
    // for a host.
    const path = String(row.path)
    const kind = row.workspace_provider === 'ssh' ? 'ssh' : 'local'
    const sshConnectionId = toTrimmedString(row.ssh_connection_id) ?? null
    // A project whose connection was deleted is on no known machine, so its key equals no other.
    const fingerprint = fingerprints.get(sshConnectionId ?? '') ?? ''
    return {
      id,
      kind,
      name: String(row.name),
      path,
      identityKey: kind === 'ssh' ? sshProjectIdentityKey(fingerprint, path) : localProjectIdentityKey(path),
      sshConnectionId,
      taskCount: counts.get(id) ?? 0,
      updatedAt: toTrimmedString(row.updated_at) ?? null,
      gitRemoteKeys: keysOf((remotes.get(id) ?? []).map(({ remote_url }) => remote_url)),
    }
  })
}

function countTasksByProject(database: DatabaseSync): Map<string, number> {
  const counts = new Map<string, number>()
  for (const { project_id } of readLegacyRows(database, 'tasks', ['project_id'])) {
    const id = toTrimmedString(project_id)
    // Tasks without a project are left out. A project without tasks has no entry, so callers fall
    // back to 0.
    if (id !== undefined) counts.set(id, (counts.get(id) ?? 0) + 1)
  }
  return counts
}

function readSshFingerprints(database: DatabaseSync): Map<string, string> {
  const fingerprints = new Map<string, string>()
  for (const row of readLegacyRows(database, 'ssh_connections', ['id', 'host', 'port', 'username'])) {
    const [id, host, username] = [row.id, row.host, row.username].map(toTrimmedString)
    // The id of a connection differs between databases, so projects are compared by this text
    // instead. Host "Box", no port and user "Dev" give "box:22:dev".
    if (id && host && username) fingerprints.set(id, makeSshFingerprint(host, normalizePort(row.port), username))
  }
  return fingerprints
}

function keysOf(remotes: unknown[]): string[] {
  const keys = remotes.map(remote => gitRemoteIdentityKey(toTrimmedString(remote) ?? ''))
  // Several addresses can lead to the same key, for example with and without ".git" at the end,
  // and that key is kept once, at its first place. Remotes that give no key drop out.
  return [...new Set(keys.filter(key => key !== undefined))]
}
