export { FileIcon } from './file-icon.tsx'
export { GitChangeStatusIcon } from './git-change-status-icon.tsx'
