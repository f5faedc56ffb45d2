export { UnifiedMainTabBar } from './tab-bar.tsx'
