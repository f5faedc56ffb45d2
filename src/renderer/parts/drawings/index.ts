export { DrawnImage } from './drawn-image.tsx'
