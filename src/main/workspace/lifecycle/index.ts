export { LifecycleMap } from './lifecycle-map.ts'
export { TimeoutSignal, withTimeout } from './with-timeout.ts'
