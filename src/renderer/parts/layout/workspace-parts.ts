import type { ComponentType } from 'react'

/** The parts around the views. A `register.ts` beside each part's code adds it here. */
export const workspaceParts: { LeftSidebar?: ComponentType } = {}
