export { FoldButton } from './fold-button.tsx'
export { SectionHeader } from './section-header.tsx'
