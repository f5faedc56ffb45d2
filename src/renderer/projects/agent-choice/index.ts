export { AgentNeeded, InitialConversationField, useInitialConversationState } from './initial-conversation.tsx'
export { promptDraft } from './prompt-draft.ts'
export { SkipPermissionsSwitch, useAgentAutoApproveDefaults } from './skip-permissions.tsx'
