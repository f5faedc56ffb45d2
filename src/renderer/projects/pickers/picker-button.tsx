import { ChevronsUpDown } from 'lucide-react'

import { Button, cn, type ButtonProps } from '../../core/ui/index.ts'

/** Opens a list to choose from, and shows what is chosen as wide as the form. */
export function PickerButton({ className, children, ...props }: ButtonProps) {
  return (
    <Button variant="outline" className={cn('w-full justify-between font-normal', className)} {...props}>
      <span className="truncate">{children}</span>
      <ChevronsUpDown className="size-3.5 text-foreground-passive" />
    </Button>
  )
}
