// Addresses of web pages about the program. They are set when it is built, and empty if the build has no such page.

/** The start page of the documentation. */
export const DOCS_URL: string = (import.meta.env.TOLVAN_BUILD_DOCS_URL ?? '').replace(/\/+$/, '')

/** A comparison of the agents. */
export const AGENTS_URL: string = import.meta.env.TOLVAN_BUILD_AGENTS_URL ?? ''

/** The page for reporting problems. */
export const HELP_URL: string = import.meta.env.TOLVAN_BUILD_HELP_URL ?? ''
