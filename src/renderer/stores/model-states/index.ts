export { modelStates, type ModelStatus } from './model-states.ts'
