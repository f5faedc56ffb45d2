import { UserRound } from 'lucide-react'

import { MAKER_PORTRAIT_URL } from '../../core/maker/index.ts'
import { cn } from '../../core/ui/index.ts'

export function MakerPortrait({ className }: { className: string }) {
  if (MAKER_PORTRAIT_URL) {
    return <img src={MAKER_PORTRAIT_URL} alt="" className={cn('shrink-0 rounded-full object-cover', className)} />
  }
  return (
    <span className={cn('flex shrink-0 items-center justify-center rounded-full bg-selected', className)}>
      <UserRound className="size-1/2" />
    </span>
  )
}
