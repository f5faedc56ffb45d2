export { account } from './account.ts'
export { AccountTab } from './account-tab.tsx'
export { seenOnboarding } from './seen-onboarding.ts'
export { useIsKeptHere, useIsSigningIn } from './use-sign-in.ts'
