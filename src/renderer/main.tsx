import './styles.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'

import { applyTheme, getSystemTheme } from './core/theme/index.ts'

applyTheme(getSystemTheme())
createRoot(document.getElementById('root')!).render(<StrictMode>Tolvan</StrictMode>)
