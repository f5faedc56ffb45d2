/*
 * Builds the page: it installs the bridge, picks the theme from the address hash and renders the
 * sections in four columns inside the providers they share. The bridge import must stay ahead of
 * the renderer imports, because modules are evaluated in import order and some start work as they
 * load. The theme is set once before the first render and again on each change of the hash.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'

import './bridge.ts'
import { ModalRenderer } from '../../../src/renderer/core/modal-host/index.ts'
import { queryClient } from '../../../src/renderer/core/query-cache/index.ts'
import { Toaster } from '../../../src/renderer/core/toast/index.ts'
import { TooltipProvider } from '../../../src/renderer/core/ui/index.ts'
import { IntegrationsProvider } from '../../../src/renderer/settings/integrations/index.ts'
import { Agents } from './agents.tsx'
import { Branches, Places } from './branches.tsx'
import { Connections } from './connections.tsx'
import { Buttons, Choices, Fields, Forms, Pickers } from './controls.tsx'
import { Badges, Lists, Notices, Panels, Settings, Surfaces, Times } from './display.tsx'
import { Changes, Projects, Tasks } from './marks.tsx'
import { Dialogs, Menus, Popups } from './overlays.tsx'
import { ProjectMeta } from './project-meta.tsx'
import { Questions } from './questions.tsx'

/** All components of the kit on one page, for people and for tests. `#volight` or `#vodark` selects the theme. */
function Kit() {
  // The modal renderer and the toaster sit inside the providers, so dialogs and toasts have the
  // same query client, integrations and tooltip settings as the sections. They stay outside main
  // because that element is the scrolling grid.
  return (
    <QueryClientProvider client={queryClient}>
      <IntegrationsProvider>
        <TooltipProvider delay={300}>
          <main className="grid h-full grid-cols-[repeat(auto-fill,minmax(288px,1fr))] content-start gap-x-10 gap-y-7 overflow-y-auto bg-background-1 px-8 py-6">
            <h1 className="sr-only">The interface kit</h1>
            <div className="flex min-w-0 flex-col gap-7">
              <Surfaces />
              <Buttons />
              <Choices />
              <Badges />
              <Tasks />
              <Projects />
              <Changes />
            </div>
            <div className="flex min-w-0 flex-col gap-7">
              <Fields />
              <Pickers />
              <Agents />
              <Branches />
              <Places />
              <Times />
            </div>
            <div className="flex min-w-0 flex-col gap-7">
              <Menus />
              <Popups />
              <Dialogs />
              <Questions />
              <Notices />
              <Panels />
              <Connections />
            </div>
            <div className="flex min-w-0 flex-col gap-7">
              <Lists />
              <Settings />
              <Forms />
              <ProjectMeta />
            </div>
          </main>
          <ModalRenderer />
          <Toaster />
        </TooltipProvider>
      </IntegrationsProvider>
    </QueryClientProvider>
  )
}

const pickTheme = () => {
  // Drops the leading "#", so "#vodark" becomes the class vodark. The assignment replaces every
  // class on the root element; a class that other code puts there is lost at the next change.
  document.documentElement.className = location.hash.slice(1)
}
// The hashchange event does not fire for the hash the page was opened with, so the first theme has
// to be set by hand, before rendering.
pickTheme()
addEventListener('hashchange', pickTheme)
// The page must contain an element with the id root, or createRoot throws. In development
// StrictMode renders components twice, but work at module level still runs once.
createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Kit />
  </StrictMode>,
)
