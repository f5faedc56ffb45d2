export { BrandLogo } from './brand-logo.tsx'
export { findMcpLogo, getSkillLogo } from './brand-logos.ts'
