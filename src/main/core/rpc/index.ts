export { answer } from './answer.ts'
export { registerRPCRouter } from './register.ts'
