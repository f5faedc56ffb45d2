/** The two themes. Their stored values are also their class names on the page's root and in the style sheet. */
export const LIGHT_THEME = 'volight'
export const DARK_THEME = 'vodark'

export type ThemeId = typeof LIGHT_THEME | typeof DARK_THEME
