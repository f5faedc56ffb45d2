import { views } from '../../core/views/index.ts'
import { HomeMainPanel, HomeTitlebar } from './home.tsx'

views.home = { TitlebarSlot: HomeTitlebar, MainPanel: HomeMainPanel }
