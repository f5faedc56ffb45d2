export { displayUrl, sanitizeUrl } from './addresses.ts'
export { browserHistory } from './browser-history.ts'
export { BROWSER_PLACE, type BrowserPaneState, browserRuntimeRegistry, hasPage } from './browser-runtime-registry.ts'
