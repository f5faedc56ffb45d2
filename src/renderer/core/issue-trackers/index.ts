export { ISSUE_PROVIDER_META, ISSUE_PROVIDER_ORDER } from './issue-trackers.ts'
export { ProviderLogo } from './provider-logo.tsx'
