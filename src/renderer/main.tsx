import './styles.css'
import { QueryClientProvider } from '@tanstack/react-query'
import { createRoot } from 'react-dom/client'

import { startShellPage } from '../shell/page/index.ts'
import { appState } from './core/app-state/index.ts'
import { ErrorBoundary, trackUnhandledErrors } from './core/errors/index.ts'
import { FirstPage } from './core/first-page/index.ts'
import { queryClient } from './core/query-cache/index.ts'
import { KeyboardBindings } from './core/settings/index.ts'
import { ThemeProvider } from './core/theme/index.ts'

// What each part of the window brings along: its views, dialogs and commands.
import.meta.glob('./*/*/register.ts', { eager: true })

trackUnhandledErrors()
startShellPage()
appState.start()
createRoot(document.getElementById('root')!).render(
  <ErrorBoundary>
    <QueryClientProvider client={queryClient}>
      <KeyboardBindings>
        <ThemeProvider>
          <FirstPage />
        </ThemeProvider>
      </KeyboardBindings>
    </QueryClientProvider>
  </ErrorBoundary>,
)
