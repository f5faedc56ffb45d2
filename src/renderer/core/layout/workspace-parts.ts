import type { ComponentType } from 'react'

/** What stands beside the views. Put here by a `register.ts` beside its own code. */
export const workspaceParts: { LeftSidebar?: ComponentType } = {}
