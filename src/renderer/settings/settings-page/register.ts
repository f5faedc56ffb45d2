import { lazily, views } from '../../core/views/index.ts'

const loadPage = () => import('./settings-page.tsx')

views.settings = {
  TitlebarSlot: lazily(loadPage, 'SettingsTitlebar'),
  MainPanel: lazily(loadPage, 'SettingsMainPanel'),
}
