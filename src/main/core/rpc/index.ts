export { registerRPCRouter } from './register.ts'
