import { useQuery } from '@tanstack/react-query'
import { useRef, useState, type KeyboardEvent } from 'react'

import { rpc } from '../../core/rpc/index.ts'
import { useAppSettingsKey } from '../../core/settings/index.ts'
import {
  Combobox,
  ComboboxCollection,
  ComboboxContent,
  ComboboxEmpty,
  ComboboxGroup,
  ComboboxInput,
  ComboboxItem,
  ComboboxLabel,
  ComboboxList,
  ComboboxTrigger,
  SettingRow,
  Switch,
} from '../../core/ui/index.ts'
import { SettingCard } from '../setting-cards/index.ts'

const POPULAR_FONTS = [
  'Menlo',
  'SF Mono',
  'JetBrains Mono',
  'Fira Code',
  'Cascadia Code',
  'Iosevka',
  'Source Code Pro',
  'MesloLGS NF',
]

interface FontOption {
  label: string
  /** Empty for the default font. */
  value: string
}

const POPULAR: FontOption[] = [
  { label: 'Default (Menlo)', value: '' },
  ...POPULAR_FONTS.map(name => ({ label: name, value: name })),
]

const isSame = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()

interface FontPickerProps {
  /** Empty for the default font. */
  font: string
  disabled: boolean
  onChange: (font: string) => void
}

/** Picks a popular or an installed font, or any other whose name is typed. */
function FontPicker({ font, disabled, onChange }: FontPickerProps) {
  const [isOpen, setOpen] = useState(false)
  const [search, setSearch] = useState('')
  const isChosenByKeys = useRef(false)
  // Reading the fonts can take seconds, so this starts when the list is first opened.
  const [wasOpened, setWasOpened] = useState(false)
  const { data: installed = [], isLoading } = useQuery({
    queryKey: ['installedFonts'],
    queryFn: async () => (await rpc.app.listInstalledFonts()).fonts,
    enabled: wasOpened,
    staleTime: Infinity,
  })

  const others = installed
    .filter(name => !POPULAR_FONTS.some(popular => isSame(popular, name)))
    .map(name => ({ label: name, value: name }))
  const groups = [
    { label: 'Popular', items: POPULAR },
    { label: 'Installed Fonts', items: others },
  ]
  const chosen = [...POPULAR, ...others].find(({ value }) => isSame(value, font)) ?? null

  const choose = (value: string) => {
    setSearch('')
    setOpen(false)
    onChange(value.trim())
  }
  const chooseTyped = (event: KeyboardEvent & { preventBaseUIHandler?: () => void }) => {
    if (event.key !== 'Enter' || isChosenByKeys.current) return
    event.preventBaseUIHandler?.()
    if (search.trim() !== '') choose(search)
  }
  return (
    <Combobox
      items={groups}
      value={chosen}
      onValueChange={option => option && choose(option.value)}
      isItemEqualToValue={(a, b) => a.value === b.value}
      filter={({ label }: FontOption) => label.toLowerCase().includes(search.trim().toLowerCase())}
      inputValue={search}
      onInputValueChange={(text, { reason }) => {
        // The list would clear the text when it closes.
        if (reason !== 'input-change') return
        isChosenByKeys.current = false
        setSearch(text)
      }}
      onItemHighlighted={(_, { reason }) => {
        isChosenByKeys.current = reason === 'keyboard'
      }}
      open={isOpen}
      onOpenChange={next => {
        setOpen(next)
        if (next) setWasOpened(true)
      }}
      disabled={disabled}
    >
      <ComboboxTrigger aria-label="Terminal font" className="h-7 w-58 px-2">
        {chosen?.label ?? `Custom: ${font}`}
      </ComboboxTrigger>
      <ComboboxContent aria-label="Fonts" className="w-(--anchor-width)">
        <ComboboxInput
          aria-label="Search font options"
          placeholder="Search or type custom font"
          showTrigger={false}
          onKeyDown={chooseTyped}
        />
        <ComboboxEmpty>{isLoading ? null : 'No fonts found.'}</ComboboxEmpty>
        <ComboboxList>
          {(group: (typeof groups)[number]) => (
            <ComboboxGroup key={group.label} items={group.items}>
              <ComboboxLabel>{group.label}</ComboboxLabel>
              <ComboboxCollection>
                {(option: FontOption) => (
                  <ComboboxItem key={option.value} value={option}>
                    <span className="truncate">{option.label}</span>
                  </ComboboxItem>
                )}
              </ComboboxCollection>
            </ComboboxGroup>
          )}
        </ComboboxList>
        {isLoading && (
          <p role="status" className="border-t px-3 py-2 text-small text-foreground-passive">
            Loading installed fonts...
          </p>
        )}
      </ComboboxContent>
    </Combobox>
  )
}

export function TerminalSettingsCard() {
  const { value, isLoading, update } = useAppSettingsKey('terminal')
  return (
    <SettingCard>
      <SettingRow
        title="Terminal font"
        description="Choose the font family for the terminal."
        control={
          <FontPicker
            font={value?.fontFamily?.trim() ?? ''}
            disabled={isLoading}
            onChange={fontFamily => update({ fontFamily })}
          />
        }
      />
      <SettingRow
        title="Auto-copy selected text"
        description="Automatically copy text to clipboard when you select it in the terminal."
        control={
          <Switch
            checked={value?.autoCopyOnSelection ?? false}
            disabled={isLoading}
            onCheckedChange={autoCopyOnSelection => update({ autoCopyOnSelection })}
          />
        }
      />
    </SettingCard>
  )
}
