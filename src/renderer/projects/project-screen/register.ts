import { lazily, views } from '../../core/views/index.ts'

views.project = {
  TitlebarSlot: lazily(() => import('./project-titlebar.tsx'), 'ProjectTitlebar'),
  MainPanel: lazily(() => import('./project-main-panel.tsx'), 'ProjectMainPanel'),
}
