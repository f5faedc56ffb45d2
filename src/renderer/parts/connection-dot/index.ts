export { ConnectionStatusDot } from './connection-status-dot.tsx'
