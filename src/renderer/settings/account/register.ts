import { lazily, views } from '../../core/views/index.ts'

views.settings = {
  TitlebarSlot: lazily(() => import('./account-page.tsx'), 'SettingsTitlebar'),
  MainPanel: lazily(() => import('./account-page.tsx'), 'SettingsPage'),
}
