import { Archive, RotateCcw, Trash2, X } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import type { MouseEvent } from 'react'

import { Button, IconButton, ListPopoverCard } from '../../core/ui/index.ts'
import type { ProjectTaskListViewStore } from '../../stores/projects/index.ts'
import { askToArchiveTasks, askToDeleteTasks, restoreTask } from '../task-actions/index.ts'

interface SelectionBarProps {
  projectId: string
  view: ProjectTaskListViewStore
  /** The selected tasks that are visible. */
  ids: string[]
}

/** This bar goes together with the selected rows. From the last of them, the focus moves on to the next row. */
function focusSelected({ currentTarget }: MouseEvent): void {
  const boxes = currentTarget.closest('main')?.querySelectorAll<HTMLElement>('li [role=checkbox][aria-checked=true]')
  boxes?.item(boxes.length - 1)?.focus()
}

/** The actions for several selected tasks. */
export const SelectionBar = observer(({ projectId, view, ids }: SelectionBarProps) => {
  if (ids.length === 0) return null
  const clear = () => view.setSelectedIds([])
  const restore = () => {
    for (const id of ids) restoreTask(projectId, id)
    clear()
  }
  return (
    <ListPopoverCard className="mx-auto w-fit" onClickCapture={focusSelected}>
      <span className="pr-2 tabular-nums" role="status">
        {ids.length} selected
      </span>
      {view.tab === 'active' ? (
        <Button variant="ghost" size="sm" onClick={() => void askToArchiveTasks(projectId, ids, clear)}>
          <Archive /> Archive
        </Button>
      ) : (
        <Button variant="ghost" size="sm" onClick={restore}>
          <RotateCcw /> Restore
        </Button>
      )}
      <Button
        variant="ghost"
        size="sm"
        className="text-destructive hover:bg-destructive-soft hover:text-destructive"
        onClick={() => askToDeleteTasks(projectId, ids, clear)}
      >
        <Trash2 /> Delete
      </Button>
      <IconButton label="Clear selection" size="icon-xs" side="top" onClick={clear}>
        <X />
      </IconButton>
    </ListPopoverCard>
  )
})
