export { ImageDiff } from './image-diff.tsx'
