export { BranchDisplay } from './branch-display.tsx'

export { getBranchLabel } from './ranking.ts'
export { ProjectBranchSelector } from './project-branch-selector.tsx'
