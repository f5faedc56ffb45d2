export { FileIcon } from './file-icon.tsx'
export { GitChangeStatusIcon } from './git-change-status-icon.tsx'
export { FileNotice, TooLargeNotice } from './file-notice.tsx'
export { formatBytes } from './format-bytes.ts'
