export { dataOf, failureDetails, failureText } from './answers.ts'
export { events, rpc } from './client.ts'
