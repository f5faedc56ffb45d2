export { editSshConnection } from './edit-connection.ts'
