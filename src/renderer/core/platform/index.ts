import { detectPlatform } from '@tanstack/react-hotkeys'

/** The operating system that the window runs on, as Node.js calls it. */
export const PLATFORM = ({ mac: 'darwin', windows: 'win32', linux: 'linux' } as const)[detectPlatform()]
export type Platform = typeof PLATFORM
