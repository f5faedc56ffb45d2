// Pages outside the program. Whoever publishes a build names them.

/** Compares the agents with each other. */
export const AGENTS_URL: string = import.meta.env.TOLVAN_BUILD_AGENTS_URL || 'https://docs.tolvan.example/agents'

/** Where people say what does not work. */
export const HELP_URL: string = import.meta.env.TOLVAN_BUILD_HELP_URL || 'https://docs.tolvan.example/help'
