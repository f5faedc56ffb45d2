export {
  hasBetaDatabaseFile,
  hasLegacyDatabaseFile,
  openLegacyReadOnly,
  resolveBetaDatabasePath,
  resolveLegacyDatabasePath,
} from './files.ts'
export { makeSshFingerprint, normalizePort } from './identity-keys.ts'
export { quoteIdentifier, readLegacyRows, toInteger, toIsoTimestamp, toTrimmedString } from './legacy-rows.ts'
export { createLegacyPortPreview } from './preview.ts'
export { buildLegacyProjectSelection, findProjectConflicts } from './project-conflicts.ts'
export { type LegacyProject, readAppProjectInfos, readLegacyProjects } from './project-infos.ts'
export {
  type LegacyPtySessionTargets,
  pickConversationIdForInsert,
  pickLegacyPtyIdForConversation,
  readLegacyPtySessionTargets,
} from './pty-session-map.ts'
