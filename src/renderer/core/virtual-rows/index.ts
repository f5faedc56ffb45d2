export { useVirtualRows } from './use-virtual-rows.ts'
