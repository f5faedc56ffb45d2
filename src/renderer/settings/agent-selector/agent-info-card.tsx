/*
 * Renders the details of one agent, looked up by its id in the shared catalog. The logo and brand
 * come from the settings catalog, the texts and links from the shared one. Links leave through the
 * app's RPC instead of a page navigation, and the install command is the one for the current
 * platform. An unknown id renders nothing.
 */
import { ArrowUpRight, Check, Copy } from 'lucide-react'

import { getInstallCommand, getProvider, type AgentProviderId } from '#shared/agent-catalog/index.ts'

import { AGENTS_URL } from '../../core/links/index.ts'
import { log } from '../../core/log/index.ts'
import { PLATFORM } from '../../core/platform/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { Button, useCopy } from '../../core/ui/index.ts'
import { agentConfig, AgentLogo } from '../agent-catalog/index.ts'

/**
 * The promise of the call is dropped on purpose with `void`, since nothing in the card depends on
 * when the page opens.
 */
function PageLink({ url, children }: { url: string; children: string }) {
  return (
    <Button variant="link" size="xs" onClick={() => void rpc.app.openExternal(url)}>
      {children} <ArrowUpRight />
    </Button>
  )
}

/**
 * The icon and title follow `isCopied`. A failed copy is logged and goes no further, so it can't
 * end as an unhandled rejection.
 */
function CopyCommand({ name, command }: { name: string; command: string }) {
  const { isCopied, copy } = useCopy()
  return (
    <Button
      variant="ghost"
      size="icon-xs"
      aria-label={`Copy install command for ${name}`}
      title={isCopied ? 'Copied' : 'Copy command'}
      onClick={() => void copy(command).catch((error: unknown) => log.error('Failed to copy install command', error))}
    >
      {isCopied ? <Check /> : <Copy />}
    </Button>
  )
}

/** Shows an agent's description, documentation and install command. */
export function AgentInfoCard({ id }: { id: AgentProviderId }) {
  const agent = getProvider(id)
  // Needed before the destructuring below. The selector casts a plain value to the id type, so the
  // type alone doesn't prove that the agent exists.
  if (!agent) return null
  const { name, description, docUrl } = agent
  // May be empty, in which case the whole command row is left out, with its copy button.
  const installCommand = getInstallCommand(agent, PLATFORM)
  const config = agentConfig[id]
  return (
    <div className="flex flex-col gap-2 text-small">
      <div className="flex items-center gap-2 text-body">
        <AgentLogo {...config} alt="" />
        <span className="truncate">
          {config.name} <span className="text-foreground-passive">/</span> <b className="font-medium">{name}</b>
        </span>
      </div>
      <p className="text-foreground-muted">{description}</p>
      <div className="flex gap-4">
        <PageLink url={docUrl}>Docs</PageLink>
        {AGENTS_URL && <PageLink url={AGENTS_URL}>Compare agents</PageLink>}
      </div>
      {installCommand && (
        <div className="flex h-7 items-center gap-1 rounded-control bg-hover pr-0.5 pl-2">
          <code className="min-w-0 flex-1 truncate font-mono text-caption" title={installCommand}>
            {installCommand}
          </code>
          <CopyCommand name={name} command={installCommand} />
        </div>
      )}
    </div>
  )
}
