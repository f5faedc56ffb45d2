import type { ComponentType } from 'react'

/** The parts around the views. A `register.ts` beside each part's code adds it here before the window starts. */
export const workspaceParts = {} as { LeftSidebar: ComponentType }
