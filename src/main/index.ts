import { rpcRouter } from './router.ts'

console.log(Object.keys(rpcRouter))
