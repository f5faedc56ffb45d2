export { isRowKey, useVirtualRows } from './use-virtual-rows.ts'
