import { ChevronsUpDown } from 'lucide-react'

import { Button, type ButtonProps } from './button.tsx'
import { cn } from './cn.ts'

/** A button as wide as the form, which shows the chosen item and opens a list. */
export function PickerButton({ className, children, ...props }: ButtonProps) {
  return (
    <Button variant="outline" className={cn('w-full justify-between font-normal', className)} {...props}>
      <span className="truncate">{children}</span>
      <ChevronsUpDown className="size-3.5 text-foreground-passive" />
    </Button>
  )
}
