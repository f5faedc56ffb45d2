import { Info, RotateCcw } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'

import type { AppSetting } from '../../core/settings/index.ts'
import {
  Button,
  cn,
  IconButton,
  SettingRow,
  Switch,
  Tooltip,
  TooltipContent,
  TooltipTrigger,
  type SettingRowProps,
} from '../../core/ui/index.ts'

/** A frame around settings that belong together, with lines between them. */
export function SettingCard({ className, ...props }: ComponentProps<'section'>) {
  return <section className={cn('divide-y rounded-panel border px-4 *:py-3', className)} {...props} />
}

interface ResetToDefaultButtonProps {
  /** The name of the default, such as "on". */
  defaultLabel?: string
  onReset: () => void
  disabled?: boolean
  /** While false, the button leaves its place empty, so that the controls beside it stay aligned. */
  visible?: boolean
}

export function ResetToDefaultButton({ defaultLabel, onReset, disabled, visible = true }: ResetToDefaultButtonProps) {
  if (!visible) return <span className="size-6 shrink-0" />
  return (
    <IconButton
      label="Reset to default"
      tooltip={defaultLabel && `Reset to default: ${defaultLabel}`}
      side="top"
      size="icon-xs"
      disabled={disabled}
      onClick={onReset}
    >
      <RotateCcw className="size-3.5" />
    </IconButton>
  )
}

/** An icon that explains a setting while the pointer or the focus is on it. */
export function InfoTooltip({ label, content }: { label: string; content: ReactNode }) {
  return (
    <Tooltip>
      <TooltipTrigger
        render={
          <Button
            variant="ghost"
            size="icon-xs"
            aria-label={label}
            className="-my-0.5 size-5 text-foreground-passive"
          />
        }
      >
        <Info className="size-3.5" />
      </TooltipTrigger>
      <TooltipContent className="max-w-60">{content}</TooltipContent>
    </Tooltip>
  )
}

type SwitchField<T> = { [F in keyof T & string]: T[F] extends boolean ? F : never }[keyof T & string]

interface SwitchRowProps<T> extends Omit<SettingRowProps, 'control'> {
  setting: AppSetting<T>
  field: SwitchField<T>
  /** The accessible name of the switch, if it is not the title. */
  label?: string
  /** What the switch shows until the setting has loaded. */
  initially?: boolean
}

/** A row with a switch for one field of a setting, which can be reset to its default. */
export function SwitchRow<T>({ setting, field, label, initially = true, ...row }: SwitchRowProps<T>) {
  return (
    <SettingRow
      {...row}
      control={
        <>
          <ResetToDefaultButton
            defaultLabel={setting.defaults?.[field] ? 'on' : 'off'}
            visible={setting.isFieldOverridden(field)}
            disabled={setting.isLoading}
            onReset={() => setting.resetField(field)}
          />
          <Switch
            className="ml-1"
            aria-label={label}
            checked={setting.value ? Boolean(setting.value[field]) : initially}
            disabled={setting.isLoading}
            onCheckedChange={isOn => setting.update({ [field]: isOn } as Parameters<typeof setting.update>[0])}
          />
        </>
      }
    />
  )
}
