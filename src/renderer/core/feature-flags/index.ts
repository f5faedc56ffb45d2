export { FeatureFlagProvider, useFeatureFlag } from './feature-flags.tsx'
