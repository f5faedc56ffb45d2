export { DraftCommentsStore, type DraftComment } from './draft-comments-store.ts'
export { formatCommentsForAgent } from './format-comments.ts'
