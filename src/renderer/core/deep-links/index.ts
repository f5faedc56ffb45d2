export { useDeepLink } from './deep-links.ts'
