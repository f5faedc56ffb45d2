export { StoredValue } from './stored-value.ts'
export { withoutDeletedProjects } from './without-deleted-projects.ts'
