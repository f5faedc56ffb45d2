import { lazily, views } from '../../core/views/index.ts'

const loadPage = () => import('./library-page.tsx')

views.library = {
  TitlebarSlot: lazily(loadPage, 'LibraryTitlebar'),
  MainPanel: lazily(loadPage, 'LibraryMainPanel'),
}
views.mcp = { TitlebarSlot: lazily(loadPage, 'PlainTitlebar'), MainPanel: lazily(loadPage, 'McpMainPanel') }
views.skills = { TitlebarSlot: lazily(loadPage, 'PlainTitlebar'), MainPanel: lazily(loadPage, 'SkillsMainPanel') }
