import { PRODUCT_NAME } from '#shared/product.ts'
import type { AppSettings } from '#shared/settings.ts'

import { useAppSettingsKey } from '../../core/settings/index.ts'
import { cn, Select, SelectContent, SelectItem, SelectTrigger, SelectValue, SettingRow } from '../../core/ui/index.ts'
import { ResetToDefaultButton, SettingCard, SwitchRow } from '../setting-cards/index.ts'

type SoundTiming = AppSettings['notifications']['soundFocusMode']

const TIMINGS: Record<SoundTiming, string> = { always: 'Always', unfocused: 'Only when unfocused' }

export function NotificationSettingsCard() {
  const setting = useAppSettingsKey('notifications')
  const areOn = setting.value?.enabled === true
  return (
    <SettingCard>
      <SwitchRow
        setting={setting}
        field="enabled"
        title="Notifications"
        description="Get notified when agents need your attention."
      />
      {/* Inert, so that the keyboard can't reach what the pointer can't. */}
      <div inert={!areOn} className={cn('divide-y py-0! transition-opacity *:py-3', !areOn && 'opacity-33')}>
        <SwitchRow setting={setting} field="sound" title="Sound" description="Play audio cues for agent events." />
        <SettingRow
          title="Sound timing"
          description="When to play sounds."
          control={
            <>
              <ResetToDefaultButton
                defaultLabel="always"
                visible={setting.isFieldOverridden('soundFocusMode')}
                disabled={setting.isLoading}
                onReset={() => setting.resetField('soundFocusMode')}
              />
              <Select
                items={TIMINGS}
                value={setting.value?.soundFocusMode ?? 'always'}
                onValueChange={timing => timing && setting.update({ soundFocusMode: timing })}
              >
                <SelectTrigger size="sm" className="ml-1">
                  <SelectValue />
                </SelectTrigger>
                <SelectContent>
                  {(Object.keys(TIMINGS) as SoundTiming[]).map(timing => (
                    <SelectItem key={timing} value={timing}>
                      {TIMINGS[timing]}
                    </SelectItem>
                  ))}
                </SelectContent>
              </Select>
            </>
          }
        />
        <SwitchRow
          setting={setting}
          field="osNotifications"
          title="OS notifications"
          description={`Show system banners when agents need attention or finish (while ${PRODUCT_NAME} is unfocused).`}
        />
      </div>
    </SettingCard>
  )
}
