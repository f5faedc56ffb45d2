import './styles.css'
import { createRoot } from 'react-dom/client'

import { startShellPage } from '../shell/page/index.ts'
import { FirstPage } from './core/first-page/index.ts'
import { applyTheme, getSystemTheme } from './core/theme/index.ts'

// What each part of the window brings along: its views, dialogs and commands.
import.meta.glob('./*/*/register.ts', { eager: true })

startShellPage()
applyTheme(getSystemTheme())
createRoot(document.getElementById('root')!).render(<FirstPage />)
