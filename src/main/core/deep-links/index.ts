export { consumePendingDeepLink, deliverDeepLink, forgetPage } from './deep-links.ts'
