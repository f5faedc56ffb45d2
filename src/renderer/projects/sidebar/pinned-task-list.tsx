import { observer } from 'mobx-react-lite'

import { appState } from '../../stores/app-state/index.ts'
import { SidebarTaskItem } from './task-row.tsx'

/** The pinned tasks of all projects. They are also listed under their projects. */
export const SidebarPinnedTaskList = observer(() => {
  const entries = appState.sidebar.pinnedSidebarEntries
  if (entries.length === 0) return null
  return (
    <section aria-labelledby="sidebar-pinned" className="flex max-h-1/2 shrink-0 flex-col">
      <h2
        id="sidebar-pinned"
        className="flex h-10 shrink-0 items-end px-4 pb-1 text-small leading-6 font-normal text-foreground-passive"
      >
        Pinned
      </h2>
      <ul className="min-h-0 scrollbar-none overflow-y-auto px-2">
        {entries.map(({ projectId, taskId }) => (
          <li key={`${projectId} ${taskId}`}>
            <SidebarTaskItem projectId={projectId} taskId={taskId} rowVariant="pinned" />
          </li>
        ))}
      </ul>
    </section>
  )
})
