export { SettingsPanel } from './settings-panel.tsx'
export { describeRemote, withoutLogin } from './remote-address.ts'
