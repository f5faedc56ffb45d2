import { FileX2, type LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'

import { lastName } from '#shared/paths.ts'

import { withVisibleMarks } from '../../core/ui/index.ts'
import { formatBytes } from './format-bytes.ts'

interface FileNoticeProps {
  icon: LucideIcon
  path: string
  children: ReactNode
}

/** Explains why a file is not shown. */
export function FileNotice({ icon: Icon, path, children }: FileNoticeProps) {
  return (
    <div className="flex size-full flex-col items-center justify-center gap-1 p-6 text-center text-small text-foreground-muted">
      <Icon aria-hidden className="mb-3 size-8 text-foreground-passive" strokeWidth={1.25} />
      <p className="max-w-full text-body wrap-anywhere text-foreground">{withVisibleMarks(lastName(path))}</p>
      {children}
    </div>
  )
}

/** Files of the system can be too large although their size is 0. */
export function TooLargeNotice({ path, totalSize }: { path: string; totalSize?: number | null }) {
  return (
    <FileNotice icon={FileX2} path={path}>
      <p>File too large to display in the editor</p>
      {totalSize ? <p className="text-foreground-passive">{formatBytes(totalSize)}</p> : null}
    </FileNotice>
  )
}
