export { BranchDisplay } from './branch-display.tsx'
export { BranchSelector, type BranchSelectorProps } from './branch-selector.tsx'
export { getBranchLabel, getExactMatchRank, prioritizeExactBranchMatches } from './ranking.ts'
export { ProjectBranchSelector } from './project-branch-selector.tsx'
