export { dataOf, failureDetails, failureText, type Failure } from './answers.ts'
export { events, rpc } from './client.ts'
