import { lazily } from '../../core/views/index.ts'

// Most starts show neither.
export const Onboarding = lazily(() => import('./onboarding.tsx'), 'Onboarding')
export const WelcomeScreen = lazily(() => import('./welcome-screen.tsx'), 'WelcomeScreen')
