export { EverydayChangesPanel } from './everyday-changes-panel.tsx'
