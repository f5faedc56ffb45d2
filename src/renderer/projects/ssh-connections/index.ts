export { editSshConnection } from './edit-connection.ts'
export { enterPassword, missingPasswordMessage } from './missing-password.ts'
