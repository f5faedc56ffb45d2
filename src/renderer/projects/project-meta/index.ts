export { ProjectMetaCard } from './project-meta-card.tsx'
