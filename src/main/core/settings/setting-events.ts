import { settingChangedChannel } from '#shared/events.ts'
import type { ChangedSetting } from '#shared/settings.ts'

import { events } from '../events/index.ts'
import { HookBus } from '../hooks/index.ts'

export interface SettingEvents {
  'setting:changed': (key: ChangedSetting) => unknown
}

/** For services that keep a setting's value. Others read it whenever they need it. */
export const settingEvents = new HookBus<SettingEvents>('SettingEvents')

settingEvents.on('setting:changed', key => events.emit(settingChangedChannel, { key }))
