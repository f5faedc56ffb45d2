export { account } from './account.ts'
export { AccountTab } from './account-tab.tsx'
