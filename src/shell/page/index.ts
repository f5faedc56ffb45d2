export { createGuestView, type GuestView } from './guest-view.ts'
export { createMenuButton } from './menu.ts'
export { startShellPage } from './start.ts'
