export { PrCommitsList } from './pr-commits-list.tsx'
export { PrFilesList } from './pr-files-list.tsx'
