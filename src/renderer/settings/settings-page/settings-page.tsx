import { ExternalLink } from 'lucide-react'
import type { ReactNode } from 'react'

import { PRODUCT_NAME } from '#shared/product.ts'

import { DOCS_URL } from '../../core/links/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { TooltipProvider } from '../../core/ui/index.ts'
import { Titlebar, useParams } from '../../parts/layout/index.ts'
import { PageTab } from '../../parts/page/index.ts'
import { AccountTab } from '../account/index.ts'
import { CliAgentsList, DefaultAgentSettingsCard } from '../agent-settings/index.ts'
import { IntegrationsCard } from '../integrations/index.ts'
import { KeyboardSettingsCard } from './keyboard-settings-card.tsx'
import { NotificationSettingsCard } from './notification-settings-card.tsx'
import { RepositorySettingsCard } from './repository-settings-card.tsx'
import { SshConnectionsCard } from './ssh-connections-card.tsx'
import { TaskSettingsCard } from './task-settings-card.tsx'
import { TelemetryCard } from './telemetry-card.tsx'
import { TerminalSettingsCard } from './terminal-settings-card.tsx'
import { ThemeCard } from './theme-card.tsx'
import { UpdateCard } from './update-card.tsx'
import { WorkModeCard } from './work-mode-card.tsx'

const TOOLTIP_DELAY_MS = 150

interface Tab {
  label: string
  description: string
  content: ReactNode
}

/** In the order of the list. Links to the settings use these ids too (`core/deep-links`). */
const TABS: Record<string, Tab> = {
  general: {
    label: 'General',
    description: 'Manage your account, privacy settings, notifications, and app updates.',
    content: (
      <>
        <WorkModeCard />
        <TelemetryCard />
        <TaskSettingsCard />
        <NotificationSettingsCard />
        <UpdateCard />
      </>
    ),
  },
  account: { label: 'Account', description: `Manage your ${PRODUCT_NAME} account.`, content: <AccountTab /> },
  'clis-models': {
    label: 'Agents',
    description: 'Manage CLI agents and model configurations.',
    content: (
      <>
        <DefaultAgentSettingsCard />
        <Section title="CLI agents">
          <CliAgentsList />
        </Section>
      </>
    ),
  },
  integrations: {
    label: 'Integrations',
    description: 'Connect external services and tools.',
    content: <IntegrationsCard />,
  },
  remote: {
    label: 'Remote Servers',
    description: 'SSH-based remote development. Coming soon.',
    content: <SshConnectionsCard />,
  },
  repository: {
    label: 'Repository',
    description: 'Configure repository and branch settings.',
    content: (
      <Section title="Branch prefix">
        <RepositorySettingsCard />
      </Section>
    ),
  },
  interface: {
    label: 'Interface',
    description: 'Customize the appearance and behavior of the app.',
    content: (
      <>
        <ThemeCard />
        <TerminalSettingsCard />
        <Section title="Keyboard shortcuts">
          <KeyboardSettingsCard />
        </Section>
      </>
    ),
  },
}

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="not-first:mt-4">
      <h2 className="mb-2 font-medium">{title}</h2>
      {children}
    </section>
  )
}

export function SettingsTitlebar() {
  return <Titlebar leftSlot={<span className="pl-2 text-foreground-muted">Settings</span>} />
}

/** The chosen tab is stored with the view, so it is shown again after a restart. */
export function SettingsMainPanel() {
  const { params, setParams } = useParams('settings')
  return <SettingsPage tab={params.tab ?? 'general'} onTabChange={tab => setParams({ tab })} />
}

/** A new tab begins at its top, however far the last one was scrolled. */
const scrollToStart = (tab: HTMLElement | null) => tab?.scrollIntoView({ block: 'start' })

/** Each card saves a change at once, so there is no button to save. */
export function SettingsPage({ tab, onTabChange }: { tab: string; onTabChange: (tab: string) => void }) {
  // A stored tab may come from another version.
  const shown = Object.hasOwn(TABS, tab) ? TABS[tab] : undefined
  return (
    <TooltipProvider delay={TOOLTIP_DELAY_MS}>
      <div className="@container min-h-0 flex-1 [scrollbar-gutter:stable] overflow-y-auto">
        <div className="flex justify-center gap-4 px-4 py-6 @min-[720px]:gap-10 @min-[720px]:px-6 @min-[720px]:py-8">
          <nav
            aria-label="Settings"
            className="sticky top-6 flex w-32 shrink-0 flex-col self-start @min-[720px]:top-8 @min-[720px]:w-40"
          >
            {Object.entries(TABS).map(([id, { label }]) => (
              <PageTab key={id} isCurrent={id === tab} onClick={() => onTabChange(id)}>
                {label}
              </PageTab>
            ))}
            {DOCS_URL && (
              <PageTab className="flex items-center gap-2" onClick={() => void rpc.app.openExternal(DOCS_URL)}>
                Docs <ExternalLink aria-hidden className="size-3 text-foreground-passive" />
              </PageTab>
            )}
          </nav>
          <div key={tab} ref={scrollToStart} className="min-w-0 flex-[0_1_640px] scroll-mt-8">
            {shown && (
              <>
                <header className="mb-5 border-b pb-5">
                  <h1 className="text-page font-medium">{shown.label}</h1>
                  <p className="text-foreground-muted">{shown.description}</p>
                </header>
                <div className="flex flex-col gap-4">{shown.content}</div>
              </>
            )}
          </div>
        </div>
      </div>
    </TooltipProvider>
  )
}
