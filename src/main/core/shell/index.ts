import { createShell } from '../../../shell/index.ts'

/** The one window and the desktop around it. */
export const shell = createShell()
