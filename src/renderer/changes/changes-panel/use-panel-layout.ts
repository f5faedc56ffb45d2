import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { GroupImperativeHandle } from 'react-resizable-panels'

import type { ChangesSection, ChangesViewStore } from '../../stores/diff-view/index.ts'

/** The id of an empty panel that fills the remaining height when no section is expanded. */
export const SPACER = 'changes-spacer'

const SECTION_HEADER_HEIGHT = 40

/**
 * Divides the height evenly among the expanded sections, whenever one is expanded or collapsed. Must be called in an
 * observer.
 */
export function usePanelLayout({ expandedSections }: ChangesViewStore, sections: readonly ChangesSection[]) {
  const groupRef = useRef<GroupImperativeHandle>(null)
  const elementRef = useRef<HTMLDivElement>(null)
  const open = sections.filter(section => expandedSections[section]).join(' ')
  const all = sections.join(' ')
  useLayoutEffect(() => {
    const height = elementRef.current?.clientHeight
    if (!height) return
    const isOpen = (section: string) => open.split(' ').includes(section)
    const closed = all.split(' ').filter(section => !isOpen(section))
    const openCount = all.split(' ').length - closed.length
    const header = (SECTION_HEADER_HEIGHT / height) * 100
    const rest = 100 - closed.length * header
    groupRef.current?.setLayout({
      ...Object.fromEntries(
        all.split(' ').map(section => [`changes-${section}`, isOpen(section) ? rest / openCount : header]),
      ),
      [SPACER]: openCount > 0 ? 0 : rest,
    })
  }, [open, all])
  // The initial layout is not animated.
  const [isAnimated, setAnimated] = useState(false)
  useEffect(() => {
    const frame = requestAnimationFrame(() => setAnimated(true))
    return () => cancelAnimationFrame(frame)
  }, [])
  return { groupRef, elementRef, isAnimated }
}
