import { useHotkeyRecorder } from '@tanstack/react-hotkeys'
import { Plus, RotateCcw, X } from 'lucide-react'
import { useLayoutEffect, useState } from 'react'

import { APP_SHORTCUTS, SHORTCUT_KEYS, type ShortcutKey } from '#shared/shortcuts.ts'

import { useAppSettingsKey } from '../../core/settings/index.ts'
import {
  findConflict,
  getDefaultHotkey,
  getEffectiveHotkey,
  hotkeyCaps,
  nameRecordedKey,
  pauseShortcuts,
} from '../../core/shortcuts/index.ts'
import { toast } from '../../core/toast/index.ts'
import { Button, cn, IconButton, SettingRow } from '../../core/ui/index.ts'
import { SettingCard } from '../setting-cards/index.ts'

const CONFIGURABLE = SHORTCUT_KEYS.filter(key => !APP_SHORTCUTS[key].hideFromSettings)
const CATEGORIES = new Set(CONFIGURABLE.map(key => APP_SHORTCUTS[key].category))

const display = (hotkey: string) => hotkeyCaps(hotkey).join('+')

/** Lists the shortcuts of the window. Each can be recorded anew, removed, and reset to its default. */
export function KeyboardSettingsCard() {
  const { value: bindings, isLoading, update, resetField } = useAppSettingsKey('keyboard')
  const [recorded, setRecorded] = useState<ShortcutKey>()
  const stop = () => setRecorded(undefined)
  const { isRecording, startRecording, cancelRecording } = useHotkeyRecorder({
    ignoreInputs: false,
    onCancel: stop,
    // Backspace or Delete alone would be a shortcut without a key.
    onClear: stop,
    onRecord: (hotkey, { event }) => {
      stop()
      if (!recorded) return
      const conflict = findConflict({ hotkey, event }, recorded, bindings)
      if (conflict) {
        toast({
          title: 'Shortcut conflict',
          description: `Conflicts with ${conflict}. Choose a different shortcut.`,
          variant: 'destructive',
        })
        return
      }
      const binding = nameRecordedKey(hotkey)
      const description = `${APP_SHORTCUTS[recorded].label} is now ${display(binding)}`
      update({ [recorded]: binding }, () => toast({ title: 'Shortcut updated', description }))
    },
  })
  useLayoutEffect(() => (isRecording ? pauseShortcuts() : undefined), [isRecording])

  const row = (key: ShortcutKey) => {
    const { label, description } = APP_SHORTCUTS[key]
    const hotkey = getEffectiveHotkey(key, bindings)
    const isListening = isRecording && key === recorded
    return (
      <SettingRow
        key={key}
        title={label}
        description={description}
        control={
          <>
            <span
              className={cn(
                'flex opacity-0 transition-opacity group-hover/field:opacity-100 focus-within:opacity-100 finger:opacity-100',
                // Below the text, their empty place would move the key to the right.
                '@max-[720px]:order-last',
                isListening && 'hidden',
              )}
            >
              {hotkey !== getDefaultHotkey(key) && (
                <IconButton
                  label="Reset to default"
                  side="top"
                  size="icon-xs"
                  disabled={isLoading}
                  onClick={() =>
                    resetField(key, () => toast({ title: 'Shortcut reset', description: `${label} reset to default.` }))
                  }
                >
                  <RotateCcw className="size-3.5" />
                </IconButton>
              )}
              {hotkey !== null && (
                <IconButton
                  label="Remove shortcut"
                  side="top"
                  size="icon-xs"
                  disabled={isLoading}
                  onClick={() =>
                    update({ [key]: null }, () =>
                      toast({ title: 'Shortcut removed', description: `${label} no longer has a key binding.` }),
                    )
                  }
                >
                  <X className="size-3.5" />
                </IconButton>
              )}
            </span>
            {/* The same button while recording, so that it keeps the focus. */}
            <Button
              variant="outline"
              size="xs"
              aria-label={isListening ? undefined : `${label}: ${hotkey ? display(hotkey) : 'no shortcut'}`}
              disabled={isLoading}
              className={cn(
                'min-w-8 font-normal',
                isListening ? 'animate-pulse border-accent text-accent motion-reduce:animate-none' : 'font-mono',
              )}
              // From then on, keys are for something else, such as a field.
              onBlur={isListening ? cancelRecording : undefined}
              onClick={() => {
                if (isListening) cancelRecording()
                else {
                  setRecorded(key)
                  startRecording()
                }
              }}
            >
              {isListening ? 'Press keys...' : hotkey ? display(hotkey) : <Plus className="text-foreground-passive" />}
            </Button>
            {isListening && (
              // Leaves the focus on the button before it.
              <Button variant="ghost" size="xs" onMouseDown={event => event.preventDefault()} onClick={cancelRecording}>
                Cancel
              </Button>
            )}
          </>
        }
      />
    )
  }

  return (
    <SettingCard>
      {[...CATEGORIES].map(category => (
        <div key={category}>
          <h3 className="text-caption tracking-wide text-foreground-passive uppercase">{category}</h3>
          <div className="-mb-2 divide-y *:py-2">
            {CONFIGURABLE.filter(key => APP_SHORTCUTS[key].category === category).map(row)}
          </div>
        </div>
      ))}
    </SettingCard>
  )
}
