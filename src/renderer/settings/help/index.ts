export { MakerPortrait } from './maker-portrait.tsx'
export { offerContact } from './offer-contact.ts'
