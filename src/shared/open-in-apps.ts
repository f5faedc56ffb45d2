/** Outside programs that can open a project's folder. */
export const OPEN_IN_APP_IDS = [
  'finder',
  'cursor',
  'vscode',
  'vscodium',
  'windsurf',
  'xcode',
  'terminal',
  'warp',
  'iterm2',
  'ghostty',
  'kitty',
  'zed',
  'kiro',
  'antigravity',
  'trae',
  'trae-solo',
  'intellij-idea',
  'android-studio',
  'webstorm',
  'pycharm',
  'rustrover',
] as const

export type OpenInAppId = (typeof OPEN_IN_APP_IDS)[number]
