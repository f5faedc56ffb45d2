/*
 * Connects the stored default agent with the agent selector in a settings card. The settings hook
 * supplies the value, and a pick is written back through its `update`.
 */
import { isValidProviderId } from '#shared/agent-catalog/index.ts'
import { DEFAULT_AGENT_ID } from '#shared/settings.ts'

import { useAppSettingsKey } from '../../core/settings/index.ts'
import { SettingRow } from '../../core/ui/index.ts'
import { AgentSelector } from '../agent-selector/index.ts'
import { SettingCard } from '../setting-cards/index.ts'

export function DefaultAgentSettingsCard() {
  // While the setting is loading, the selector is disabled, so nothing can be picked over a value
  // that isn't known yet. A value that is not a valid id is shown as `DEFAULT_AGENT_ID`, but that
  // alone doesn't write it back.
  const { value, isLoading, update } = useAppSettingsKey('defaultAgent')
  return (
    <SettingCard>
      <SettingRow
        title="Default agent"
        description="The agent that will be selected by default when creating a new task."
        control={
          <AgentSelector
            aria-label="Default agent"
            // A stored agent may come from another version.
            value={isValidProviderId(value) ? value : DEFAULT_AGENT_ID}
            disabled={isLoading}
            onChange={agent => update(agent)}
            className="h-7 px-2"
          />
        }
      />
    </SettingCard>
  )
}
