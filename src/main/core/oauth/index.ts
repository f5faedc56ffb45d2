export { executeOAuthFlow } from './oauth-flow.ts'
