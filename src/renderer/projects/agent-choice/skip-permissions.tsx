import type { AgentProviderId } from '#shared/agent-catalog/index.ts'

import { useAppSettingsKey } from '../../core/settings/index.ts'
import { Field, FieldDescription, FieldLabel, Switch } from '../../core/ui/index.ts'
import { agentConfig } from '../../settings/agent-catalog/index.ts'

/** Which agents may work without asking for permission by default. */
export function useAgentAutoApproveDefaults() {
  const { value: defaults = {}, isLoading, isSaving, update } = useAppSettingsKey('agentAutoApproveDefaults')
  return {
    defaults,
    loading: isLoading,
    saving: isSaving,
    getDefault: (agentId: AgentProviderId) => defaults[agentId] ?? false,
    setDefault: (agentId: AgentProviderId, isOn: boolean) => update({ [agentId]: isOn }),
  }
}

/** Changes the agent's default, not only the conversation that is being created. */
export function SkipPermissionsSwitch({ provider }: { provider: AgentProviderId | null }) {
  const { loading, saving, getDefault, setDefault } = useAgentAutoApproveDefaults()
  return (
    <Field orientation="horizontal" disabled={provider === null || loading || saving}>
      <Switch
        checked={provider !== null && getDefault(provider)}
        onCheckedChange={isOn => provider && setDefault(provider, isOn)}
      />
      <div className="min-w-0">
        <FieldLabel className="font-normal">Dangerously skip permissions</FieldLabel>
        {provider && <FieldDescription>For all new conversations with {agentConfig[provider].name}</FieldDescription>}
      </div>
    </Field>
  )
}
