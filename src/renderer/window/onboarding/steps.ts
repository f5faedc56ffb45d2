/**
 * The steps of the first start, in their order. The sign-in is left out for people who are signed in, and the import if
 * there is nothing to import.
 */
export const STEPS = ['sign-in', 'welcome', 'questionnaire', 'work-mode', 'integrations', 'import'] as const

export type StepId = (typeof STEPS)[number]
