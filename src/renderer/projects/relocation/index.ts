export { useRelocation } from './use-relocation.tsx'
