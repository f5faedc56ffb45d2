export { describeRemote, withoutLogin } from './remote-address.ts'
