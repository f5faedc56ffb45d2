import { views } from '../views/index.ts'
import { HomeMainPanel, HomeTitlebar } from './home.tsx'

views.home = { TitlebarSlot: HomeTitlebar, MainPanel: HomeMainPanel }
