import { ISSUE_PROVIDER_CAPABILITIES, type IssueProviderType } from '#shared/issues.ts'

/** The order in which issue trackers are listed. In a module of its own, so that the window's start loads no logos. */
export const ISSUE_PROVIDER_ORDER = Object.keys(ISSUE_PROVIDER_CAPABILITIES) as IssueProviderType[]
