/** The steps of the first start, in their order. The sign-in is left out for people who are signed in. */
export const STEPS = ['sign-in', 'welcome', 'questionnaire', 'work-mode', 'integrations'] as const

export type StepId = (typeof STEPS)[number]
