export type { DraftComment } from './draft-comment.ts'
export { DraftCommentsStore, type DraftCommentsSnapshot, type UnfinishedComment } from './draft-comments-store.ts'
export { findLine, followLines } from './moving-lines.ts'
