/*
 * Lets a person pick an agent from a searchable, grouped list and reports the id to the parent,
 * which owns the selection. The groups and the running installations come from the availability
 * hook, for the host given by `connectionId`. Opening the list also starts a new detection on that
 * host. An agent that isn't installed is a disabled option, and can carry an install button beside
 * it. The component is a MobX observer, so it renders again when observable state that it read
 * changes.
 */
import { observer } from 'mobx-react-lite'
import { useRef } from 'react'

import { isValidProviderId, type AgentProviderId } from '#shared/agent-catalog/index.ts'

import { dependencies } from '../../core/dependencies/index.ts'
import { log } from '../../core/log/index.ts'
import {
  cn,
  Combobox,
  ComboboxCollection,
  ComboboxContent,
  ComboboxEmpty,
  ComboboxGroup,
  ComboboxInput,
  ComboboxItem,
  ComboboxLabel,
  ComboboxList,
  ComboboxRow,
  ComboboxTrigger,
  RowCard,
} from '../../core/ui/index.ts'
import { agentConfig, AgentLogo } from '../agent-catalog/index.ts'
import { useAgentAvailability, type AgentGroup, type AgentOption } from './agent-availability.ts'
import { AgentInfoCard } from './agent-info-card.tsx'
import { AgentInstallButton } from './agent-install-button.tsx'

interface AgentSelectorProps {
  /**
   * An id that the catalog doesn't know is treated like no value.
   */
  value?: string | null
  /**
   * Called with the id of a picked agent, not when the selection becomes empty.
   */
  onChange: (agentId: AgentProviderId) => void
  /**
   * Blocks the field as well as the install buttons in the list.
   */
  disabled?: boolean
  /** The host on which the agent would run, or undefined for this machine. */
  connectionId?: string
  /** Whether missing agents have a button to install them. */
  installable?: boolean
  /** Whether the field gets the focus when the dialog opens. */
  autoFocus?: boolean
  className?: string
  'aria-label'?: string
}

/**
 * Ignores case and matches anywhere in the label: "code" finds "Claude Code".
 */
const contains = ({ label }: AgentOption, query: string) => label.toLowerCase().includes(query.toLowerCase())

/** Agents can be installed at any time without the help of this program. */
function lookForAgents(connectionId: string | undefined): void {
  // Not awaited by the caller, so a failure has to be handled here. It is only logged, and the
  // list stays open.
  dependencies.refreshAgents(connectionId).catch((error: unknown) => log.warn('Failed to detect agents:', error))
}

/** Picks an agent that is installed on the machine where it would run. */
export const AgentSelector = observer(
  ({
    value,
    onChange,
    disabled = false,
    connectionId,
    installable = true,
    autoFocus = false,
    className,
    'aria-label': label = 'Agent',
  }: AgentSelectorProps) => {
    // Guards the `agentConfig[chosen]` lookups below, where an unknown id would give undefined and
    // reading its name would throw. With "no-such-agent" the field shows "No agent installed".
    const chosen = isValidProviderId(value) ? value : null
    // The chosen agent is passed along because it counts as installed until the statuses have
    // loaded. Otherwise the current selection would at first be listed as missing.
    const { groups, installingAgents, installAgent } = useAgentAvailability({ connectionId, value: chosen })

    // Gives the install handler a place for the focus that outlasts the button.
    const search = useRef<HTMLInputElement>(null)

    // Disabled options still receive the pointer, so that the "not allowed" cursor can appear.
    // With `installable`, the option keeps its full opacity and only the logo and the name are
    // dimmed. Without it, the option keeps the usual look of a disabled one and gets no button.
    const row = (agent: AgentOption) => (
      <ComboboxRow key={agent.value} data-card={agent.value} className="relative">
        <ComboboxItem
          value={agent}
          disabled={agent.disabled}
          className={cn(
            'data-disabled:pointer-events-auto data-disabled:cursor-not-allowed',
            installable && 'data-disabled:opacity-100',
          )}
        >
          <AgentLogo
            {...agentConfig[agent.value]}
            alt=""
            className={cn(agent.disabled && installable && 'opacity-50')}
          />
          <span className={cn('truncate', agent.disabled && 'text-foreground-muted')}>{agent.label}</span>
        </ComboboxItem>
        {installable && agent.disabled && (
          // Outside the option, because the button must work even if the option is disabled. The list would otherwise
          // take the focus back, and take Enter for a selection.
          <div
            role="gridcell"
            className="absolute inset-y-0 right-1 flex items-center"
            onFocus={event => event.stopPropagation()}
            onKeyDown={event => event.key === 'Enter' && event.stopPropagation()}
          >
            <AgentInstallButton
              agentId={agent.value}
              canInstall={installable}
              isInstalled={!agent.disabled}
              isInstalling={installingAgents.has(agent.value)}
              disabled={disabled}
              onInstall={() => {
                // The button disappears when it is clicked, so the focus is moved first.
                search.current?.focus()
                void installAgent(agent.value)
              }}
            />
          </div>
        )}
      </ComboboxRow>
    )
    // The value object is built anew on each render, so options are compared by id and not by
    // identity. It is marked as enabled whatever the status of the agent, and its label comes from
    // the catalog, so the field can show a selected agent that is missing on the host. A null
    // value from the combobox is dropped before it reaches `onChange`.
    return (
      <Combobox
        items={groups}
        value={chosen && { value: chosen, label: agentConfig[chosen].name, disabled: false }}
        onValueChange={agent => agent && onChange(agent.value)}
        isItemEqualToValue={(item, other) => item.value === other.value}
        filter={contains}
        onOpenChange={isOpen => {
          // Only opening starts a detection. Closing doesn't need newer statuses.
          if (isOpen) lookForAgents(connectionId)
        }}
        autoHighlight
        grid
        disabled={disabled}
      >
        <ComboboxTrigger
          aria-label={label}
          data-autofocus={autoFocus || undefined}
          className={cn('data-disabled:cursor-not-allowed data-disabled:opacity-60', className)}
        >
          {chosen ? (
            <span className="flex items-center gap-2">
              <AgentLogo {...agentConfig[chosen]} alt="" />
              <span className="truncate">{agentConfig[chosen].name}</span>
            </span>
          ) : (
            <span className="text-foreground-passive">No agent installed</span>
          )}
        </ComboboxTrigger>
        <ComboboxContent aria-label="Agents">
          <ComboboxInput
            inputRef={search}
            aria-label="Search agents"
            placeholder="Search agents..."
            showTrigger={false}
          />
          <ComboboxEmpty>No agent found</ComboboxEmpty>
          <ComboboxList>
            {(group: AgentGroup) => (
              <ComboboxGroup key={group.value} role="rowgroup" items={group.items}>
                <ComboboxLabel>{group.label}</ComboboxLabel>
                <ComboboxCollection>{row}</ComboboxCollection>
              </ComboboxGroup>
            )}
          </ComboboxList>
          <RowCard className="w-80">{id => <AgentInfoCard id={id as AgentProviderId} />}</RowCard>
        </ComboboxContent>
      </Combobox>
    )
  },
)
