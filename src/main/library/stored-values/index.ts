export { StoredEntries } from './stored-entries.ts'
export { StoredValue } from './stored-value.ts'
export { withoutDeletedProjects } from './without-deleted-projects.ts'
