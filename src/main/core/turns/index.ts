export { Places } from './places.ts'
export { createSharedRead } from './shared-read.ts'
export { createTurns } from './turns.ts'
