export const PRODUCT_NAME = 'Tolvan'
/** The operating system passes links with this scheme to the program. */
export const DEEP_LINK_SCHEME = 'tolvan'
export const UPDATE_CHANNEL = 'v1-stable'
export const LIB_NAME = 'tolvan'
