export { FileNotice, TooLargeNotice } from './file-notice.tsx'
export { formatBytes } from './format-bytes.ts'
