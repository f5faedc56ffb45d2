import { createContext, use, useMemo, useRef, useState, type ReactNode, type RefObject } from 'react'
import type { PanelImperativeHandle } from 'react-resizable-panels'

import { workspaceParts } from './workspace-parts.ts'

interface WorkspaceLayoutService {
  leftPanelRef: RefObject<PanelImperativeHandle | null>
  isLeftOpen: boolean
  /** For the panel itself, which tells its state after each change of its size. */
  setIsLeftOpen: (isOpen: boolean) => void
  setCollapsed: (side: 'left', collapsed: boolean) => void
  toggleLeft: () => void
}

const WorkspaceLayoutContext = createContext<WorkspaceLayoutService | null>(null)

function useWorkspaceLayoutService(): WorkspaceLayoutService {
  const leftPanelRef = useRef<PanelImperativeHandle>(null)
  const [isLeftOpen, setIsLeftOpen] = useState(workspaceParts.LeftSidebar !== undefined)
  return useMemo(() => {
    const setCollapsed = (_side: 'left', collapsed: boolean) => {
      if (collapsed) leftPanelRef.current?.collapse()
      else leftPanelRef.current?.expand()
    }
    const toggleLeft = () => setCollapsed('left', isLeftOpen)
    return { leftPanelRef, isLeftOpen, setIsLeftOpen, setCollapsed, toggleLeft }
  }, [isLeftOpen])
}

export function WorkspaceLayoutContextProvider({ children }: { children: ReactNode }) {
  return <WorkspaceLayoutContext value={useWorkspaceLayoutService()}>{children}</WorkspaceLayoutContext>
}

/** Lets any screen collapse and expand the left sidebar. */
export function useWorkspaceLayoutContext(): WorkspaceLayoutService {
  const layout = use(WorkspaceLayoutContext)
  if (!layout) throw new Error('useWorkspaceLayoutContext must be used within a WorkspaceLayoutContextProvider')
  return layout
}
