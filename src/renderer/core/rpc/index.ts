export { dataOf, failureText } from './answers.ts'
export { events, rpc } from './client.ts'
export { LatestRequests } from './latest-requests.ts'
