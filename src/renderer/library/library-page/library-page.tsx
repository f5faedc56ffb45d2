import type { ComponentType } from 'react'

import { Titlebar, useParams } from '../../parts/layout/index.ts'
import { Page, PageTabs } from '../../parts/page/index.ts'
import { McpView } from '../mcp/index.ts'
import { PromptLibraryView } from '../prompt-library/index.ts'
import { SkillsView } from '../skills/index.ts'

const TABS = { skills: 'Skills', mcp: 'MCP', prompts: 'Prompts' }
type LibraryTab = keyof typeof TABS

const SCREENS: Record<LibraryTab, ComponentType> = { skills: SkillsView, mcp: McpView, prompts: PromptLibraryView }

export function LibraryTitlebar() {
  return <Titlebar leftSlot={<span className="pl-2 text-foreground-muted">Library</span>} />
}

/** The chosen tab is stored with the view, so it is shown again after a restart. */
export function LibraryMainPanel() {
  const { params, setParams } = useParams('library')
  const { tab = 'skills' } = params
  const Screen = Object.hasOwn(SCREENS, tab) ? SCREENS[tab as LibraryTab] : undefined
  return (
    <Page
      tabs={
        <PageTabs<LibraryTab> label="Library" tabs={TABS} current={tab} onChange={next => setParams({ tab: next })} />
      }
    >
      {Screen && <Screen />}
    </Page>
  )
}

/** For the screens that also have a view of their own. */
export const PlainTitlebar = () => <Titlebar />

export const McpMainPanel = () => (
  <Page>
    <McpView />
  </Page>
)

export const SkillsMainPanel = () => (
  <Page>
    <SkillsView />
  </Page>
)
