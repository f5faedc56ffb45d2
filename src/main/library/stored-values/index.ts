export { StoredValue } from './stored-value.ts'
