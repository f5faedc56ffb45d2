// Addresses of web pages about the program. They are set when it is built.

/** A comparison of the agents. */
export const AGENTS_URL: string = import.meta.env.TOLVAN_BUILD_AGENTS_URL || 'https://docs.tolvan.example/agents'

/** The page for reporting problems. */
export const HELP_URL: string = import.meta.env.TOLVAN_BUILD_HELP_URL || 'https://docs.tolvan.example/help'
