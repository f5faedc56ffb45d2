/*
 * Shows the catalog's agents as two lists, detected ones first, with actions to install an agent,
 * copy its install command, open its documentation or edit how it is started. Statuses and running
 * installations come from the availability hook, called without a connection and thus for this
 * computer. Mounting starts one detection. The rows keep no status of their own, so an agent
 * changes lists when its status does.
 */
import { Check, Copy, Settings2 } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useEffect } from 'react'

import { AGENT_PROVIDERS, getInstallCommand } from '#shared/agent-catalog/index.ts'

import { dependencies } from '../../core/dependencies/index.ts'
import { log } from '../../core/log/index.ts'
import { showModal } from '../../core/modal-host/index.ts'
import { PLATFORM } from '../../core/platform/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { cn, IconButton, useCopy } from '../../core/ui/index.ts'
import { AgentLogo, agentMeta } from '../agent-catalog/index.ts'
import { AgentInstallButton, useAgentAvailability } from '../agent-selector/index.ts'

type AgentProvider = (typeof AGENT_PROVIDERS)[number]

/**
 * Sorted once, when the module loads. `toSorted` returns a new array, so the shared catalog keeps
 * its own order.
 */
const BY_NAME = AGENT_PROVIDERS.toSorted((a, b) => a.name.localeCompare(b.name))

/** Lists all agents, first those that are installed on this computer. */
export const CliAgentsList = observer(() => {
  const { dependencyData, installingAgents, installAgent } = useAgentAvailability({})
  // The empty dependency list limits this to one detection per mount. The result isn't read here:
  // new statuses reach the rows through `dependencyData`.
  useEffect(() => {
    // Agents can be installed at any time without the help of this program.
    dependencies.refreshAgents().catch((error: unknown) => log.warn('Failed to detect agents:', error))
  }, [])

  // Until there is data, the optional chaining gives undefined and the agent counts as not
  // detected. So does an agent with any status other than "available".
  const isDetected = ({ id }: AgentProvider) => dependencyData?.[id]?.status === 'available'
  // Gives `false` for an empty array, which React doesn't render. An empty `ul` would leave its
  // padding and a dividing line in the panel.
  const list = (agents: AgentProvider[]) =>
    agents.length > 0 && (
      <ul className="px-2 py-1">
        {agents.map(agent => (
          <AgentRow
            key={agent.id}
            agent={agent}
            isDetected={isDetected(agent)}
            isInstalling={installingAgents.has(agent.id)}
            onInstall={() => void installAgent(agent.id)}
          />
        ))}
      </ul>
    )
  // The two filters are opposites, so an agent is in exactly one list. Filtering keeps the order
  // of `BY_NAME`, so both lists are alphabetical.
  return (
    <div className="divide-y rounded-panel border">
      {list(BY_NAME.filter(isDetected))}
      {list(BY_NAME.filter(agent => !isDetected(agent)))}
    </div>
  )
})

interface AgentRowProps {
  agent: AgentProvider
  isDetected: boolean
  isInstalling: boolean
  /**
   * Bound to the agent by the list, so the row needs no id to call it.
   */
  onInstall: () => void
}

function AgentRow({ agent, isDetected, isInstalling, onInstall }: AgentRowProps) {
  const { id, name, docUrl } = agent
  // Without a command for this platform, the row has no copy button, and the install button is
  // told that it can't install.
  const installCommand = getInstallCommand(agent, PLATFORM)
  return (
    <li className="group/agent flex h-9 items-center gap-2 rounded-control pr-1 pl-2 hover:bg-hover">
      <AgentLogo {...agentMeta[id]} alt="" />
      <span className={cn('min-w-0 flex-1 truncate', !isDetected && 'text-foreground-muted')}>
        {docUrl ? (
          <button type="button" onClick={() => void rpc.app.openExternal(docUrl)}>
            {name}
            <span
              aria-hidden
              className="ml-1 text-caption text-foreground-passive opacity-0 group-focus-within/agent:opacity-100 group-hover/agent:opacity-100"
            >
              ↗
            </span>
          </button>
        ) : (
          name
        )}
      </span>
      {/* Takes no room, because it is only visible while the pointer or the focus is in the row. */}
      <span className="relative w-0">
        {!isDetected && installCommand && <CopyCommand name={name} command={installCommand} />}
      </span>
      <span className="flex w-24 items-center gap-2 text-small text-foreground-passive">
        <span className={cn('size-1.5 rounded-full', isDetected ? 'bg-status-completed' : 'bg-border-mark')} />
        {isDetected ? 'Detected' : 'Not detected'}
      </span>
      {/* Keeps its room, so that the marks of all rows are below each other. */}
      <span className="w-6 shrink-0">
        {!isDetected && (
          <AgentInstallButton
            agentId={id}
            canInstall={Boolean(installCommand)}
            isInstalled={false}
            isInstalling={isInstalling}
            side="top"
            onInstall={onInstall}
          />
        )}
      </span>
      <IconButton
        label={`${name} execution settings`}
        tooltip="Execution settings"
        side="top"
        size="icon-xs"
        onClick={() => showModal('customCommandModal', { providerId: id })}
      >
        <Settings2 className="size-3.5" />
      </IconButton>
    </li>
  )
}

/**
 * Positioned absolutely against the zero-width span in the row, so it lies over the end of the
 * name instead of shifting the columns. It is hidden by opacity alone, which keeps it reachable
 * with the keyboard; its focus then reveals it through `group-focus-within`.
 */
function CopyCommand({ name, command }: { name: string; command: string }) {
  // `isCopied` changes the label and the icon, while the tooltip keeps showing the command. A
  // rejected copy is swallowed and leaves no message.
  const { isCopied, copy } = useCopy()
  return (
    <IconButton
      label={isCopied ? 'Command copied' : `Copy install command for ${name}`}
      tooltip={
        <span className="min-w-0">
          Copy install command
          <code className="block truncate font-mono text-caption">{command}</code>
        </span>
      }
      side="top"
      size="icon-xs"
      className="absolute right-0 -translate-y-1/2 bg-background-1 opacity-0 group-focus-within/agent:opacity-100 group-hover/agent:opacity-100 hover:bg-selected finger:opacity-100"
      onClick={() => void copy(command).catch(() => {})}
    >
      {isCopied ? <Check className="size-3.5" /> : <Copy className="size-3.5" />}
    </IconButton>
  )
}
