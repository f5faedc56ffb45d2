export { DraftCommentsStore, type DraftComment, type UnfinishedComment } from './draft-comments-store.ts'
export { formatCommentsForAgent } from './format-comments.ts'
