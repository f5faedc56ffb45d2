export { makeTab, type BrowserTab } from './browser-tab.ts'
