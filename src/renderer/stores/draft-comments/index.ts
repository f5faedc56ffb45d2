export {
  DraftCommentsStore,
  type DraftComment,
  type DraftCommentsSnapshot,
  type UnfinishedComment,
} from './draft-comments-store.ts'
export { findLine, followLines } from './moving-lines.ts'
