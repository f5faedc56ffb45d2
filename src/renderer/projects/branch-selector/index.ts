export { getBranchLabel } from './branch-options.ts'
export { BranchSelector } from './branch-selector.tsx'
export { ProjectBranchSelector } from './project-branch-selector.tsx'
