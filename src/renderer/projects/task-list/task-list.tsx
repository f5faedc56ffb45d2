import { useVirtualizer } from '@tanstack/react-virtual'
import { observer } from 'mobx-react-lite'
import { useRef } from 'react'

import { showModal } from '../../core/modal-host/index.ts'
import {
  Button,
  EmptyState,
  ListSkeleton,
  SearchInput,
  ShortcutHint,
  ToggleGroup,
  ToggleGroupItem,
} from '../../core/ui/index.ts'
import type { MountedProject, TaskListTab } from '../../stores/projects/index.ts'
import { registeredTaskData, type TaskStore } from '../../stores/tasks/index.ts'
import { groupTasks, searchTasks } from './list-tasks.ts'
import { SelectionBar } from './selection-bar.tsx'
import { TaskRow } from './task-row.tsx'

const ROW_HEIGHT = 36
const OVERSCAN_ROWS = 5

/** The active and archived tasks of an open project. */
export const TaskList = observer(({ project }: { project: MountedProject }) => {
  const { data, taskManager, view } = project
  const { tab, searchQuery, selectedIds, setTab, setSearchQuery, toggleSelect } = view.taskView
  const groups = groupTasks(taskManager.tasks.values())
  const shown = searchTasks(groups[tab], searchQuery)
  const selected = shown.filter(task => selectedIds.has(task.data.id))
  if (!taskManager.isLoaded) return <ListSkeleton rows={5} rowClassName="h-9" />

  const createTask = (
    <Button variant="outline" onClick={() => showModal('taskModal', { projectId: data.id })}>
      Create Task <ShortcutHint settingsKey="newTask" className="hidden @min-[720px]:inline-flex" />
    </Button>
  )
  if (groups.active.length + groups.archived.length === 0) {
    const description = 'Create your first task to start working on this project.'
    return <EmptyState label="No tasks yet" description={description} action={createTask} />
  }
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <div className="flex shrink-0 gap-2 pb-2">
        <ToggleGroup
          aria-label="Tasks"
          variant="outline"
          value={[tab]}
          onValueChange={([next]) => next && setTab(next as TaskListTab)}
        >
          <ToggleGroupItem value="active">Active ({groups.active.length})</ToggleGroupItem>
          <ToggleGroupItem value="archived">Archived ({groups.archived.length})</ToggleGroupItem>
        </ToggleGroup>
        <div className="ml-auto min-w-0 flex-[0_1_280px]">
          <SearchInput
            aria-label="Search tasks"
            placeholder="Search tasks…"
            value={searchQuery}
            onChange={event => setSearchQuery(event.target.value)}
          />
        </div>
        {createTask}
      </div>
      {shown.length === 0 ? (
        <EmptyState
          label="No tasks found"
          description={searchQuery.trim() ? 'No tasks match your search' : `There are no ${tab} tasks`}
        />
      ) : (
        <TaskVirtualList
          projectId={data.id}
          tasks={shown.map(({ store }) => store)}
          selectedIds={selectedIds}
          onToggleSelect={toggleSelect}
        />
      )}
      <SelectionBar projectId={data.id} view={view.taskView} ids={selected.map(task => task.data.id)} />
    </div>
  )
})

interface TaskVirtualListProps {
  projectId: string
  tasks: TaskStore[]
  selectedIds: Set<string>
  onToggleSelect: (taskId: string) => void
}

const TaskVirtualList = observer(({ projectId, tasks, selectedIds, onToggleSelect }: TaskVirtualListProps) => {
  const list = useRef<HTMLDivElement>(null)
  const hasPullRequests = tasks.some(task => registeredTaskData(task)?.prs.length)
  const virtual = useVirtualizer({
    count: tasks.length,
    getScrollElement: () => list.current,
    getItemKey: index => tasks[index]!.data.id,
    estimateSize: () => ROW_HEIGHT,
    overscan: OVERSCAN_ROWS,
  })
  return (
    // The padding lets the last row be scrolled out from under the selection bar.
    <div ref={list} className="-mx-2 min-h-0 flex-1 scrollbar-none overflow-y-auto pb-16">
      <ul aria-label="Tasks" className="relative" style={{ height: virtual.getTotalSize() }}>
        {virtual.getVirtualItems().map(({ index, start, key }) => {
          const task = tasks[index]!
          return (
            <li
              key={key}
              className="absolute inset-x-0 top-0"
              style={{ height: ROW_HEIGHT, translate: `0 ${start}px` }}
            >
              <TaskRow
                projectId={projectId}
                task={task}
                isSelected={selectedIds.has(task.data.id)}
                onToggleSelect={onToggleSelect}
                hasPullRequests={hasPullRequests}
              />
            </li>
          )
        })}
      </ul>
    </div>
  )
})
