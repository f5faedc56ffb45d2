import { useAppSettingsKey } from '../../core/settings/index.ts'
import { InfoTooltip, SettingCard, SwitchRow } from '../setting-cards/index.ts'

/** The settings for new tasks. */
export function TaskSettingsCard() {
  const setting = useAppSettingsKey('tasks')
  return (
    <SettingCard>
      <SwitchRow
        setting={setting}
        field="autoGenerateName"
        initially={false}
        title="Auto-generate task names"
        description="Automatically suggests a task name when creating a new task."
      />
      <SwitchRow
        setting={setting}
        field="autoTrustWorktrees"
        initially={false}
        title="Auto-trust worktree directories"
        info={
          <InfoTooltip
            label="More info about auto-trust worktrees"
            content="Only applies to Claude Code and Gemini. Writes trust entries to ~/.claude.json, or starts Gemini with GEMINI_CLI_TRUST_WORKSPACE."
          />
        }
        description="Skip the folder trust prompt in Claude Code and Gemini for new tasks."
      />
    </SettingCard>
  )
}
