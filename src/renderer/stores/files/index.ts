export { neededExceptions, type FileNode } from './file-node.ts'
export { buildVisibleRows } from './file-tree.ts'
export { FilesStore } from './files-store.ts'
