export { DraftCommentsStore, type DraftComment, type UnfinishedComment } from './draft-comments-store.ts'
