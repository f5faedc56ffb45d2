export { MarkdownRenderer } from './markdown-renderer.tsx'
