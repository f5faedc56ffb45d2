import { ISSUE_PROVIDER_CAPABILITIES, type IssueProviderType } from '#shared/issues.ts'

/** As they are listed wherever one is chosen. By itself, so that the window's start loads no logos. */
export const ISSUE_PROVIDER_ORDER = Object.keys(ISSUE_PROVIDER_CAPABILITIES) as IssueProviderType[]
