// Who makes the program, and what they say and ask. Whoever publishes a build sets these values. What is empty is not
// shown.

export const MAKER_NAME: string = import.meta.env.TOLVAN_BUILD_MAKER_NAME ?? ''
/** What the maker does, in a few words. */
const MAKER_ROLE: string = import.meta.env.TOLVAN_BUILD_MAKER_ROLE ?? ''
export const MAKER_PORTRAIT_URL: string = import.meta.env.TOLVAN_BUILD_MAKER_PORTRAIT_URL ?? ''
/** The maker's channel on YouTube. */
export const MAKER_CHANNEL_URL: string = import.meta.env.TOLVAN_BUILD_MAKER_CHANNEL_URL ?? ''

/** A page with only the player of the introduction. */
export const VIDEO_URL: string = import.meta.env.TOLVAN_BUILD_VIDEO_URL ?? ''
/** The incoming webhook of a chat service. The page's content policy allows requests to it. */
export const FEEDBACK_URL: string = import.meta.env.TOLVAN_BUILD_FEEDBACK_URL ?? ''

export const MAKER_FIRST_NAME = MAKER_NAME.split(' ', 1)[0] ?? ''
/** Name and role in one line. */
export const MAKER_BYLINE = [MAKER_NAME, MAKER_ROLE].filter(Boolean).join(' · ')
