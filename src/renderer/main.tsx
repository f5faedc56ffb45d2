import './styles.css'
import { startShellPage } from '../shell/page/index.ts'
import { trackUnhandledErrors } from './core/errors/index.ts'
import { bootstrap } from './core/start/index.ts'

// What each part of the window brings along: its views, dialogs and commands.
import.meta.glob('./*/*/register.ts', { eager: true })

trackUnhandledErrors()
startShellPage()
void bootstrap()
