import { Separator as BaseSeparator } from '@base-ui/react/separator'

import { cn } from './cn.ts'
import type { PartProps } from './part.ts'

export function Separator({ className, ...props }: PartProps<typeof BaseSeparator>) {
  return (
    <BaseSeparator
      data-slot="separator"
      className={cn(
        'shrink-0 bg-border data-[orientation=horizontal]:h-px data-[orientation=horizontal]:w-full data-[orientation=vertical]:w-px data-[orientation=vertical]:self-stretch',
        className,
      )}
      {...props}
    />
  )
}
