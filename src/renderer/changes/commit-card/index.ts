export { CommitCard } from './commit-card.tsx'
export { CommitStatusRow } from './commit-status-row.tsx'
