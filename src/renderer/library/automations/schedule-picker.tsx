import { useState } from 'react'

import {
  Chip,
  Chips,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  ToggleGroup,
  ToggleGroupItem,
} from '../../core/ui/index.ts'
import { buildCron, parseCron, type Frequency, type ScheduleFields } from './cron.ts'

const FREQUENCY_LABELS: Record<Frequency, string> = {
  daily: 'Daily',
  weekly: 'Weekly',
  monthly: 'Monthly',
  custom: 'Custom',
}
/** Their position is their number in a schedule. */
const DAYS_OF_WEEK = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']
const HOURS = Array.from({ length: 24 }, (_, hour) => hour)
const MINUTES = Array.from({ length: 12 }, (_, index) => index * 5)
/** Each month has these days. */
const DAYS_OF_MONTH = Array.from({ length: 28 }, (_, index) => index + 1)

const twoDigits = (number: number) => String(number).padStart(2, '0')

interface NumberSelectProps {
  label: string
  values: number[]
  value: number
  format?: (value: number) => string
  onChange: (value: number) => void
}

/** Also offers the current value if it is not among the usual ones. */
function NumberSelect({ label, values, value, format = String, onChange }: NumberSelectProps) {
  const all = [...new Set([...values, value])].toSorted((a, b) => a - b)
  const items = all.map(each => ({ value: each, label: format(each) }))
  return (
    <Select items={items} value={value} onValueChange={next => next !== null && onChange(next)}>
      <SelectTrigger aria-label={label} size="sm" className="gap-1 text-foreground tabular-nums">
        <SelectValue />
      </SelectTrigger>
      <SelectContent className="w-auto min-w-20">
        {items.map(item => (
          <SelectItem key={item.value} value={item.value}>
            {item.label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

interface SchedulePickerProps {
  /** Only read when the picker appears. */
  value: string
  /** Never called without a change by the person, so that a schedule is not rewritten. */
  onChange: (schedule: string) => void
}

/** The rows of a `FieldBox` that edit a schedule. */
export function SchedulePicker({ value, onChange }: SchedulePickerProps) {
  const [fields, setFields] = useState(() => parseCron(value))
  const { frequency, hour, minute, daysOfWeek, dayOfMonth, customCron } = fields

  function change(values: Partial<ScheduleFields>): void {
    const changed = { ...fields, ...values }
    setFields(changed)
    onChange(buildCron(changed))
  }

  return (
    <>
      <ToggleGroup
        aria-label="Frequency"
        className="grid h-9! grid-cols-4 after:hidden"
        value={[frequency]}
        onValueChange={([next]) => next && change({ frequency: next as Frequency })}
      >
        {Object.entries(FREQUENCY_LABELS).map(([id, label]) => (
          <ToggleGroupItem key={id} value={id}>
            {label}
          </ToggleGroupItem>
        ))}
      </ToggleGroup>
      {frequency === 'weekly' && (
        <Chips
          aria-label="Days of the week"
          className="grid grid-cols-7 px-3 py-2"
          value={daysOfWeek.map(String)}
          onValueChange={days => days.length > 0 && change({ daysOfWeek: days.map(Number) })}
        >
          {DAYS_OF_WEEK.map((name, day) => (
            <Chip key={name} value={String(day)} title={name} className="justify-center px-0">
              {name.slice(0, 2)}
            </Chip>
          ))}
        </Chips>
      )}
      {frequency === 'monthly' && (
        <div className="flex min-h-11 items-center gap-2 px-3 text-foreground-muted">
          On day
          <NumberSelect
            label="Day of the month"
            values={DAYS_OF_MONTH}
            value={dayOfMonth}
            onChange={next => change({ dayOfMonth: next })}
          />
          of the month
        </div>
      )}
      {frequency === 'custom' ? (
        <div className="px-3 py-2.5 has-[input:focus-visible]:inset-ring-2 has-[input:focus-visible]:inset-ring-accent">
          <input
            aria-label="Schedule"
            placeholder="0 7 * * *"
            autoComplete="off"
            spellCheck={false}
            className="w-full font-mono outline-none placeholder:text-foreground-passive"
            value={customCron}
            onChange={event => change({ customCron: event.target.value })}
          />
          <p className="mt-2 text-small text-foreground-passive [&_code]:whitespace-nowrap">
            Format: <code>minute hour day month weekday</code> · <code>0 7 * * *</code> = daily at 7am ·{' '}
            <code>0 9 * * 1</code> = Mondays at 9am
          </p>
        </div>
      ) : (
        <div className="flex min-h-11 items-center gap-2 px-3 text-foreground-muted">
          At
          <NumberSelect
            label="Hour"
            values={HOURS}
            value={hour}
            format={twoDigits}
            onChange={next => change({ hour: next })}
          />
          :
          <NumberSelect
            label="Minute"
            values={MINUTES}
            value={minute}
            format={twoDigits}
            onChange={next => change({ minute: next })}
          />
        </div>
      )}
    </>
  )
}
