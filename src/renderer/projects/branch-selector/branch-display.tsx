import { GitBranch } from 'lucide-react'

import { MicroLabel, withVisibleMarks } from '../../core/ui/index.ts'

/** Shows a branch that can't be changed, in place of a picker. */
export function BranchDisplay({ label, branchName }: { label: string; branchName: string }) {
  return (
    <div className="flex h-13 cursor-not-allowed flex-col justify-center px-3 text-foreground-passive">
      <MicroLabel>{label}</MicroLabel>
      <span className="flex items-center gap-2">
        <GitBranch className="size-3.5 shrink-0" /> <span className="truncate">{withVisibleMarks(branchName)}</span>
      </span>
    </div>
  )
}
