export { Choice, ChoiceCard } from './choice-card.tsx'
export { InfoTooltip, ResetToDefaultButton, SettingCard, SwitchRow } from './setting-card.tsx'
