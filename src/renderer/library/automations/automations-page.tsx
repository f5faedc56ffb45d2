import { useState } from 'react'

import { Titlebar } from '../../parts/layout/index.ts'
import { Page, PageTabs } from '../../parts/page/index.ts'
import { AutomationsListPanel } from './automations-list.tsx'
import { RunHistoryPanel } from './run-history.tsx'
import { WebhooksPanel } from './webhooks-panel.tsx'

const NAV_TABS = { automations: 'Automations', webhooks: 'Webhooks', history: 'Run History' }
type NavTab = keyof typeof NAV_TABS

export function AutomationsTitlebar() {
  return <Titlebar leftSlot={<span className="pl-2 text-foreground-muted">Automations</span>} />
}

export function AutomationsMainPanel() {
  const [tab, setTab] = useState<NavTab>('automations')
  return (
    <Page tabs={<PageTabs<NavTab> label="Automations" tabs={NAV_TABS} current={tab} onChange={setTab} />}>
      {tab === 'automations' && (
        <AutomationsListPanel onViewHistory={() => setTab('history')} onGoToWebhooks={() => setTab('webhooks')} />
      )}
      {tab === 'webhooks' && <WebhooksPanel />}
      {tab === 'history' && <RunHistoryPanel />}
    </Page>
  )
}
