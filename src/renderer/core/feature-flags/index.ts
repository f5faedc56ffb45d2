export { FeatureFlagContext, FeatureFlagProvider, useFeatureFlag, useFeatureFlags } from './feature-flags.tsx'
