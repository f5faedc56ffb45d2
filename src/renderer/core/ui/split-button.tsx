import { ChevronDown } from 'lucide-react'
import { useEffect, useRef, useState, type ReactNode, type Ref } from 'react'

import { Button, type ButtonVariant } from './button.tsx'
import { cn } from './cn.ts'
import { ConfirmButton } from './confirm-button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from './dropdown-menu.tsx'

/** Time to see the check mark move to the chosen action before the menu closes. */
const CLOSE_DELAY_MS = 50

const chevronConfig = {
  xs: { button: 'px-1', icon: 'size-3' },
  sm: { button: 'px-1.5', icon: 'size-3.5' },
  default: { button: 'px-2', icon: 'size-4' },
}

export interface SplitAction {
  value: string
  label: string
  description?: string
  action: () => void
}

export interface SplitButtonProps {
  /** Ref of the button that runs the action. */
  ref?: Ref<HTMLButtonElement>
  /** In menu order. */
  actions: SplitAction[]
  /** The button follows it until the person chooses an action. */
  defaultValue?: string
  disabled?: boolean
  /** The confirm shortcut clicks this button. */
  confirms?: boolean
  loading?: boolean
  loadingLabel?: string
  icon?: ReactNode
  variant?: ButtonVariant
  size?: keyof typeof chevronConfig
  className?: string
  /** For example "sr-only" in a narrow place, where only the icon fits. */
  labelClassName?: string
  dropdownContentClassName?: string
  onValueChange?: (value: string) => void
}

/** A button that runs the action last chosen from its menu. Choosing an action does not run it. */
export function SplitButton({
  ref,
  actions,
  defaultValue,
  disabled,
  confirms = false,
  loading,
  loadingLabel = 'Loading...',
  icon,
  variant = 'default',
  size = 'default',
  className,
  labelClassName,
  dropdownContentClassName,
  onValueChange,
}: SplitButtonProps) {
  const [picked, setPicked] = useState<string>()
  const [open, setOpen] = useState(false)
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(closing.current), [])
  const chosen = actions.find(({ value }) => value === (picked ?? defaultValue)) ?? actions[0]
  if (!chosen) return null

  const choose = (next: string) => {
    if (!next) return
    setPicked(next)
    onValueChange?.(next)
    clearTimeout(closing.current)
    closing.current = setTimeout(() => setOpen(false), CLOSE_DELAY_MS)
  }
  const MainButton = confirms ? ConfirmButton : Button
  const off = disabled || loading
  const chevron = chevronConfig[size]
  return (
    <div data-slot="split-button" className={cn('flex', className)}>
      <MainButton
        ref={ref}
        variant={variant}
        size={size}
        disabled={off}
        onClick={chosen.action}
        className="min-w-0 flex-1 shrink rounded-r-none"
      >
        {icon}
        <span className={cn('truncate', labelClassName)}>{loading ? loadingLabel : chosen.label}</span>
      </MainButton>
      <DropdownMenu open={open} onOpenChange={setOpen}>
        <DropdownMenuTrigger
          aria-label="More actions"
          disabled={off}
          className={cn('rounded-l-none', variant === 'outline' ? '-ml-px' : 'border-l-current/30', chevron.button)}
          render={<Button variant={variant} size={size} />}
        >
          <ChevronDown className={chevron.icon} />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" className={cn('w-64', dropdownContentClassName)}>
          <DropdownMenuRadioGroup value={chosen.value} onValueChange={choose}>
            {actions.map(action => (
              <DropdownMenuRadioItem key={action.value} value={action.value}>
                <span className="flex min-w-0 flex-col">
                  {action.label}
                  {action.description && (
                    <span className="text-small text-foreground-passive">{action.description}</span>
                  )}
                </span>
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  )
}
