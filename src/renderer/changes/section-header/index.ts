export { FoldButton } from './fold-button.tsx'
export { SectionBody, SectionHeader } from './section-header.tsx'
