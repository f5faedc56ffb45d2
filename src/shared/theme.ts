/** The two themes. The stored values are also the class names of the page's root element in the style sheet. */
export const LIGHT_THEME = 'volight'
export const DARK_THEME = 'vodark'

export type ThemeId = typeof LIGHT_THEME | typeof DARK_THEME
