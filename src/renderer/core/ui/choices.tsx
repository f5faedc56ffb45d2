import { Checkbox as BaseCheckbox } from '@base-ui/react/checkbox'
import { Radio } from '@base-ui/react/radio'
import { RadioGroup as BaseRadioGroup } from '@base-ui/react/radio-group'
import { Switch as BaseSwitch } from '@base-ui/react/switch'
import { Check, Minus } from 'lucide-react'
import type { KeyboardEvent } from 'react'

import { cn } from './cn.ts'
import type { PartProps } from './part.ts'

/** Enlarges the clickable area of these small controls by 12 px at the sides, and by 8 px above and below. */
const TARGET = 'relative shrink-0 after:absolute after:-inset-x-3 after:-inset-y-2'

const BOX =
  'flex size-4 items-center justify-center border border-border-mark bg-control transition-colors aria-invalid:border-destructive data-checked:border-accent data-disabled:pointer-events-none data-disabled:opacity-50 data-indeterminate:border-accent'

export function Checkbox({ className, ...props }: PartProps<typeof BaseCheckbox.Root>) {
  return (
    <BaseCheckbox.Root data-slot="checkbox" className={cn(TARGET, BOX, 'rounded-chip', className)} {...props}>
      <BaseCheckbox.Indicator
        data-slot="checkbox-indicator"
        className="text-accent"
        render={(indicator, { indeterminate }) => (
          <span {...indicator}>{indeterminate ? <Minus className="size-3" /> : <Check className="size-3" />}</span>
        )}
      />
    </BaseCheckbox.Root>
  )
}

export function RadioGroup({ className, ...props }: PartProps<typeof BaseRadioGroup>) {
  return <BaseRadioGroup data-slot="radio-group" className={cn('flex flex-col gap-3', className)} {...props} />
}

export function RadioGroupItem({ className, ...props }: PartProps<typeof Radio.Root>) {
  return (
    <Radio.Root data-slot="radio-group-item" className={cn(TARGET, BOX, 'rounded-full', className)} {...props}>
      <Radio.Indicator data-slot="radio-group-indicator" className="size-2 rounded-full bg-accent" />
    </Radio.Root>
  )
}

/** Shortcuts such as Ctrl+Enter belong to the surrounding dialog and must not toggle the switch. */
function keepChords(event: KeyboardEvent<HTMLElement> & { preventBaseUIHandler?: () => void }) {
  const isChord = event.metaKey || event.ctrlKey || event.altKey
  if (isChord && (event.key === 'Enter' || event.key === ' ')) event.preventBaseUIHandler?.()
}

export interface SwitchProps extends PartProps<typeof BaseSwitch.Root> {
  size?: 'default' | 'sm'
}

export function Switch({ size = 'default', className, ...props }: SwitchProps) {
  return (
    <BaseSwitch.Root
      data-slot="switch"
      data-size={size}
      className={cn(
        TARGET,
        'group/switch inline-flex h-[18.4px] w-8 items-center rounded-full bg-border-mark p-px transition-colors data-checked:bg-accent-fill data-disabled:pointer-events-none data-disabled:opacity-50 data-[size=sm]:h-3.5 data-[size=sm]:w-6',
        className,
      )}
      onKeyDown={keepChords}
      onKeyUp={keepChords}
      {...props}
    >
      <BaseSwitch.Thumb
        data-slot="switch-thumb"
        className="size-4 rounded-full bg-accent-foreground shadow-thumb transition-transform group-data-[size=sm]/switch:size-3 data-checked:translate-x-[calc(100%-2px)]"
      />
    </BaseSwitch.Root>
  )
}
