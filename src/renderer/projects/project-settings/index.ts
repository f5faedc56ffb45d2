export { SettingsPanel } from './settings-panel.tsx'
export { describeRemote } from './remote-address.ts'
