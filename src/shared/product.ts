export const PRODUCT_NAME = 'Tolvan'
export const APP_NAME_LOWER = 'tolvan'
export const APP_SCHEME = 'app'
export const APP_ORIGIN = `${APP_SCHEME}://${APP_NAME_LOWER}`
/** The operating system passes links with this scheme to the program. */
export const DEEP_LINK_SCHEME = 'tolvan'
export const UPDATE_CHANNEL = 'v1-stable'
export const LIB_NAME = 'tolvan'
