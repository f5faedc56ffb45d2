// Other programs that can open a project's folder.

interface PlatformEntry {
  /** Command lines that open a folder, tried in order. `{{path}}` is replaced by the quoted path. */
  openCommands?: string[]
  /** URLs that open a folder, used instead of the commands. */
  openUrls?: string[]
  /** The program counts as installed when one of these commands exists. */
  checkCommands?: string[]
  bundleIds?: string[]
  appNames?: string[]
  label?: string
  iconPath?: string
}

export interface OpenInAppDefinition {
  id: OpenInAppId
  label: string
  iconPath: string
  invertInDark?: true
  /** Counts as installed without a check. */
  alwaysAvailable?: true
  autoInstall?: true
  /** Can open a folder on an SSH host. */
  supportsRemote?: true
  hideIfUnavailable?: true
  platforms: Partial<Record<OpenInPlatform, PlatformEntry>>
}

export type OpenInPlatform = 'darwin' | 'win32' | 'linux'

/** File names of the programs' icons in the window's `PICTURES`. */
export const ICON_PATHS = {
  finder: 'finder.png',
  explorer: 'explorer.svg',
  files: 'files.svg',
  cursor: 'cursor.svg',
  vscode: 'vscode.png',
  vscodium: 'vscodium.png',
  windsurf: 'windsurf.png',
  xcode: 'xcode.png',
  terminal: 'terminal.png',
  warp: 'warp.svg',
  iterm2: 'iterm2.png',
  ghostty: 'ghostty.png',
  kitty: 'kitty.png',
  zed: 'zed.png',
  trae: 'trae.png',
  'intellij-idea': 'intellij-idea.svg',
  'android-studio': 'android-studio.svg',
  webstorm: 'webstorm.svg',
  pycharm: 'pycharm.svg',
  rustrover: 'rustrover.svg',
  kiro: 'kiro.png',
  antigravity: 'antigravity.png',
} as const

/** An editor that is started by a command on the PATH, or on macOS also through its application bundle. */
function macEditor(
  command: string,
  name: string,
  { folder = '{{path}}', bundleId }: { folder?: string; bundleId?: string } = {},
): PlatformEntry {
  return {
    openCommands: [
      `command -v ${command} >/dev/null 2>&1 && ${command} ${folder}`,
      ...(bundleId ? [`open -n -b ${bundleId} --args {{path}}`] : []),
      `open ${bundleId ? '-n ' : ''}-a "${name}" ${bundleId ? '{{path}}' : folder}`,
    ],
    checkCommands: [command],
    ...(bundleId ? { bundleIds: [bundleId] } : {}),
    appNames: [name],
  }
}

function commands(...names: string[]): PlatformEntry {
  return { openCommands: names.map(name => `${name} {{path}}`), checkCommands: names }
}

function jetbrains(command: string, name: string, bundleId: string): OpenInAppDefinition['platforms'] {
  return {
    darwin: { openCommands: [`open -a "${name}" {{path}}`], bundleIds: [bundleId], appNames: [name] },
    win32: commands(`${command}64`, command),
    linux: commands(command),
  }
}

const APPS = {
  finder: {
    label: 'Finder',
    alwaysAvailable: true,
    platforms: {
      darwin: { openCommands: ['open {{path}}'] },
      // Explorer itself reports a failure even when it has opened. The first argument of `start` is a window's title.
      win32: { openCommands: ['start "" explorer {{path}}'], label: 'Explorer', iconPath: ICON_PATHS.explorer },
      linux: { openCommands: ['xdg-open {{path}}'], label: 'Files', iconPath: ICON_PATHS.files },
    },
  },
  cursor: {
    label: 'Cursor',
    invertInDark: true,
    autoInstall: true,
    supportsRemote: true,
    // Its commands run in the project's folder.
    platforms: {
      darwin: macEditor('cursor', 'Cursor', { folder: '.' }),
      win32: commands('cursor'),
      linux: commands('cursor'),
    },
  },
  vscode: {
    label: 'VS Code',
    autoInstall: true,
    supportsRemote: true,
    platforms: {
      darwin: {
        ...macEditor('code', 'Visual Studio Code', { bundleId: 'com.microsoft.VSCode' }),
        bundleIds: ['com.microsoft.VSCode', 'com.microsoft.VSCodeInsiders'],
      },
      win32: commands('code', 'code-insiders'),
      linux: commands('code', 'code-insiders'),
    },
  },
  vscodium: {
    label: 'VSCodium',
    autoInstall: true,
    supportsRemote: true,
    platforms: {
      darwin: macEditor('codium', 'VSCodium', { bundleId: 'com.vscodium' }),
      win32: commands('codium'),
      linux: commands('codium'),
    },
  },
  windsurf: {
    label: 'Windsurf',
    autoInstall: true,
    platforms: {
      darwin: macEditor('windsurf', 'Windsurf', { bundleId: 'com.exafunction.windsurf' }),
      win32: commands('windsurf'),
      linux: commands('windsurf'),
    },
  },
  xcode: {
    label: 'Xcode',
    platforms: { darwin: macEditor('xed', 'Xcode', { bundleId: 'com.apple.dt.Xcode' }) },
  },
  terminal: {
    label: 'Terminal',
    alwaysAvailable: true,
    supportsRemote: true,
    platforms: {
      darwin: { openCommands: ['open -a Terminal {{path}}'] },
      // The second command runs in the folder, so the path need not be quoted for a command line that is parsed twice.
      // The person's shell finds programs as usual, also those in the current folder.
      win32: { openCommands: ['wt -d {{path}}', 'start cmd /K "set NoDefaultCurrentDirectoryInExePath="'] },
      linux: {
        openCommands: [
          'x-terminal-emulator --working-directory={{path}}',
          'gnome-terminal --working-directory={{path}}',
          'konsole --workdir {{path}}',
          'ptyxis --new-window --working-directory={{path}}',
          'kgx --working-directory={{path}}',
          'xfce4-terminal --working-directory={{path}}',
          // These know no such option. They are started in the folder, as all programs are.
          'xdg-terminal-exec',
          'x-terminal-emulator',
          'xterm',
        ],
      },
    },
  },
  warp: {
    label: 'Warp',
    supportsRemote: true,
    platforms: {
      darwin: {
        openUrls: ['warp://action/new_window?path={{path_url}}', 'warppreview://action/new_window?path={{path_url}}'],
        bundleIds: ['dev.warp.Warp-Stable'],
      },
    },
  },
  iterm2: {
    label: 'iTerm2',
    supportsRemote: true,
    platforms: {
      darwin: {
        openCommands: [
          'open -b com.googlecode.iterm2 {{path}}',
          'open -a "iTerm" {{path}}',
          'open -a "iTerm2" {{path}}',
        ],
        bundleIds: ['com.googlecode.iterm2'],
        appNames: ['iTerm', 'iTerm2'],
      },
    },
  },
  ghostty: {
    label: 'Ghostty',
    supportsRemote: true,
    platforms: {
      darwin: {
        openCommands: ['open -b com.mitchellh.ghostty {{path}}', 'open -a "Ghostty" {{path}}'],
        bundleIds: ['com.mitchellh.ghostty'],
        appNames: ['Ghostty'],
      },
      linux: { openCommands: ['ghostty --working-directory={{path}}'], checkCommands: ['ghostty'] },
    },
  },
  kitty: {
    label: 'Kitty',
    supportsRemote: true,
    platforms: {
      darwin: {
        openCommands: [
          'open -n -b net.kovidgoyal.kitty --args --directory {{path}}',
          'open -na "kitty" --args --directory {{path}}',
        ],
        bundleIds: ['net.kovidgoyal.kitty'],
        appNames: ['kitty'],
      },
      linux: { openCommands: ['kitty --directory {{path}}'], checkCommands: ['kitty'] },
    },
  },
  zed: {
    label: 'Zed',
    autoInstall: true,
    platforms: {
      darwin: macEditor('zed', 'Zed'),
      linux: { openCommands: ['zed {{path}}', 'xdg-open {{path}}'], checkCommands: ['zed'] },
    },
  },
  kiro: {
    label: 'Kiro',
    autoInstall: true,
    platforms: {
      darwin: { ...macEditor('kiro', 'Kiro'), bundleIds: ['dev.kiro.desktop'] },
      win32: commands('kiro'),
      linux: commands('kiro'),
    },
  },
  antigravity: {
    label: 'Antigravity',
    autoInstall: true,
    platforms: {
      darwin: macEditor('antigravity', 'Antigravity'),
      win32: commands('antigravity'),
      linux: commands('antigravity'),
    },
  },
  trae: {
    label: 'Trae',
    autoInstall: true,
    platforms: { darwin: macEditor('trae', 'Trae'), win32: commands('trae'), linux: commands('trae') },
  },
  'trae-solo': {
    label: 'Trae Solo',
    iconPath: ICON_PATHS.trae,
    autoInstall: true,
    platforms: {
      darwin: macEditor('trae-solo', 'Trae Solo'),
      win32: commands('trae-solo'),
      linux: commands('trae-solo'),
    },
  },
  'intellij-idea': {
    label: 'IntelliJ IDEA',
    hideIfUnavailable: true,
    platforms: jetbrains('idea', 'IntelliJ IDEA', 'com.jetbrains.intellij'),
  },
  'android-studio': {
    label: 'Android Studio',
    hideIfUnavailable: true,
    platforms: jetbrains('studio', 'Android Studio', 'com.google.android.studio'),
  },
  webstorm: {
    label: 'WebStorm',
    hideIfUnavailable: true,
    platforms: jetbrains('webstorm', 'WebStorm', 'com.jetbrains.WebStorm'),
  },
  pycharm: {
    label: 'PyCharm',
    hideIfUnavailable: true,
    platforms: jetbrains('pycharm', 'PyCharm', 'com.jetbrains.pycharm'),
  },
  rustrover: {
    label: 'RustRover',
    hideIfUnavailable: true,
    platforms: jetbrains('rustrover', 'RustRover', 'com.jetbrains.rustrover'),
  },
} satisfies Record<string, Omit<OpenInAppDefinition, 'id' | 'iconPath'> & { iconPath?: string }>

export type OpenInAppId = keyof typeof APPS
export const OPEN_IN_APP_IDS = Object.keys(APPS) as OpenInAppId[]

export const OPEN_IN_APPS: OpenInAppDefinition[] = OPEN_IN_APP_IDS.map(id => ({
  iconPath: ICON_PATHS[id as keyof typeof ICON_PATHS],
  ...(APPS[id] as Omit<OpenInAppDefinition, 'id' | 'iconPath'>),
  id,
}))

export function isValidOpenInAppId(value: unknown): value is OpenInAppId {
  return typeof value === 'string' && Object.hasOwn(APPS, value)
}

export function getAppById(id: string): OpenInAppDefinition | undefined {
  return OPEN_IN_APPS.find(app => app.id === id)
}

export function getResolvedLabel(app: OpenInAppDefinition, platform: string): string {
  return app.platforms[platform as OpenInPlatform]?.label ?? app.label
}
