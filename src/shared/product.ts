export const PRODUCT_NAME = 'Tolvan'
export const APP_NAME_LOWER = 'tolvan'
export const APP_SCHEME = 'app'
export const APP_ORIGIN = `${APP_SCHEME}://${APP_NAME_LOWER}`
/** Links of this scheme are handed to the program by the operating system. */
export const DEEP_LINK_SCHEME = 'tolvan'
export const UPDATE_CHANNEL = 'v1-stable'
export const LIB_NAME = 'tolvan'
