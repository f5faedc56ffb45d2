import './styles.css'
import { startShellPage } from '../shell/page/index.ts'
import { trackUnhandledErrors } from './core/errors/index.ts'
import { bootstrap } from './window/start/index.ts'

// Registers the views, dialogs and commands of each part of the window.
import.meta.glob('./*/*/register.ts', { eager: true })

trackUnhandledErrors()
startShellPage()
void bootstrap()
