export { ReviewComments } from './review-comments.tsx'
