export { PrMergeLine } from './pr-merge-line.tsx'
export { PrNumberBadge } from './pr-number-badge.tsx'
export { StatusIcon } from './status-icon.tsx'
