export { moveTo } from './move-to.ts'
export { useRowDrag } from './use-row-drag.ts'
