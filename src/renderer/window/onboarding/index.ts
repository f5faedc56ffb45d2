export { firstScreen } from './first-screen.ts'
export { Onboarding, WelcomeScreen } from './screens.ts'
