/*
 * Imports SSH connections and projects, and records for each older id which current id stands for
 * it. Connections go first, since a project with a connection can only be stored once
 * `remap.sshConnectionId` has an entry for it. Both functions recognise what is already there by a
 * derived key rather than by id, and point the older id at the existing row. Each inserted row
 * joins that lookup, so a second older row with the same key is mapped to the first instead of
 * being inserted again.
 */
import type { DatabaseSync } from 'node:sqlite'

import { all, db, sqlite } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import {
  makeSshFingerprint,
  normalizePort,
  readAppProjectInfos,
  type readLegacyProjects,
  readLegacyRows,
  toInteger,
  toIsoTimestamp,
  toTrimmedString,
} from '../sources/index.ts'
import { Inserter, type PortSummary, type RemapTables } from './port-record.ts'

const LEGACY_CONNECTION = [
  'id',
  'name',
  'host',
  'port',
  'username',
  'auth_type',
  'private_key_path',
  'use_agent',
  'created_at',
  'updated_at',
] as const

/** Imports the connections that imported projects use. No passwords, which are not in the older database. */
export function portSshConnections(
  legacy: DatabaseSync,
  remap: RemapTables,
  wantedIds: ReadonlySet<unknown>,
): PortSummary {
  const now = new Date().toISOString()
  const rows = readLegacyRows(legacy, 'ssh_connections', LEGACY_CONNECTION)
  const inserter = new Inserter('ssh_connections', LEGACY_CONNECTION, rows.length)
  const { summary } = inserter
  const current = all(db.selectFrom('ssh_connections').select(['id', 'name', 'host', 'port', 'username']))
  const usedNames = new Set(current.map(({ name }) => name))
  // Connections are the same if host, port and user name give the same fingerprint; their names
  // play no part.
  const byFingerprint = new Map(
    current.map(({ id, host, port, username }) => [makeSshFingerprint(host, port, username), id]),
  )
  for (const row of rows) {
    const [id, host, username] = [row.id, row.host, row.username].map(toTrimmedString)
    if (!id || !host || !username) {
      log.warn('legacy-port: ssh_connections: skipping invalid row (missing id/host/username)', { legacyId: row.id })
      summary.skippedInvalid++
      continue
    }
    const port = normalizePort(row.port)
    const fingerprint = makeSshFingerprint(host, port, username)
    const known = byFingerprint.get(fingerprint)
    // A known connection is remapped even if no imported project wants it, which costs nothing.
    // One that is neither known nor wanted is left out without an entry. Both count as
    // `skippedDedup`.
    if (known !== undefined || !wantedIds.has(id)) {
      if (known !== undefined) remap.sshConnectionId.set(id, known)
      summary.skippedDedup++
      continue
    }
    // Without a name, user `Root` on host `Box` with port 2222 is called `root@box:2222`.
    const name = toTrimmedString(row.name) ?? `${username.toLowerCase()}@${host.toLowerCase()}:${port}`
    const newId = inserter.insert({
      id,
      name: pickUniqueConnectionName(name, usedNames),
      host,
      port,
      username,
      auth_type: (toTrimmedString(row.auth_type) ?? 'agent') as 'agent',
      private_key_path: toTrimmedString(row.private_key_path) ?? null,
      use_agent: toInteger(row.use_agent) === 1 ? 1 : 0,
      created_at: toIsoTimestamp(row.created_at, now),
      updated_at: toIsoTimestamp(row.updated_at, now),
    })
    // A refused connection gets no entry, so `portProjects` later skips the projects that depend
    // on it.
    if (newId === undefined) continue
    remap.sshConnectionId.set(id, newId)
    byFingerprint.set(fingerprint, newId)
  }
  return summary
}

/** The table has no two connections with the same name. */
function pickUniqueConnectionName(baseName: string, usedNames: Set<string>): string {
  let name = baseName
  // If `box` is taken, the next tries are `box (legacy)`, `box (legacy 2)`, `box (legacy 3)` and
  // so on. The comparison is exact, so `Box` and `box` count as different names.
  for (let n = 1; usedNames.has(name); n++) name = `${baseName} (legacy${n === 1 ? '' : ` ${n}`})`
  usedNames.add(name)
  return name
}

const PROJECT = [
  'id',
  'name',
  'path',
  'workspace_provider',
  'base_ref',
  'ssh_connection_id',
  'created_at',
  'updated_at',
] as const

export function portProjects(
  { projects, invalid }: ReturnType<typeof readLegacyProjects>,
  remap: RemapTables,
  skippedIds: ReadonlySet<string>,
): PortSummary {
  const now = new Date().toISOString()
  // The invalid projects are counted too, since the loop below adds them to `skippedInvalid` and
  // the counters have to add up to `considered`.
  const inserter = new Inserter('projects', PROJECT, projects.length + invalid.length)
  const { summary } = inserter
  // Projects that are to be replaced must be deleted before this is read. Otherwise the older
  // project would be mapped to the very row it should replace.
  const byIdentity = new Map(readAppProjectInfos(sqlite()).map(({ identityKey, id }) => [identityKey, id]))
  for (const { id, reason } of invalid) {
    log.warn(`legacy-port: projects: skipping ${reason}`, { legacyProjectId: id })
    summary.skippedInvalid++
  }
  for (const { id, identityKey, kind, name, path, baseRef, sshConnectionId, createdAt, updatedAt } of projects) {
    const known = byIdentity.get(identityKey)
    if (skippedIds.has(id) || known !== undefined) {
      // Tasks of a project that is already there move into it through this entry. A project the
      // person chose to skip gets none, so its tasks are not imported either.
      if (known !== undefined && !skippedIds.has(id)) remap.projectId.set(id, known)
      summary.skippedDedup++
      continue
    }
    // Null and undefined differ here: null is a project without a connection and is stored as
    // such, while undefined means that the connection named by the project was not imported.
    const connectionId = sshConnectionId === null ? null : remap.sshConnectionId.get(sshConnectionId)
    if (connectionId === undefined) {
      const details = { legacyProjectId: id, legacySshConnectionId: sshConnectionId }
      log.warn('legacy-port: projects: skipping SSH row with unresolved ssh_connection_id remap', details)
      summary.skippedInvalid++
      continue
    }
    const newId = inserter.insert({
      id,
      name,
      path,
      workspace_provider: kind,
      base_ref: baseRef,
      ssh_connection_id: connectionId,
      created_at: createdAt ?? now,
      updated_at: updatedAt ?? now,
    })
    if (newId === undefined) continue
    remap.projectId.set(id, newId)
    byIdentity.set(identityKey, newId)
  }
  return summary
}
