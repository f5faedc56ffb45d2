import { Cloud } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import type { Project } from '#shared/projects.ts'

import { ComboboxPopover, PickerButton, type ComboboxOption } from '../../core/ui/index.ts'
import { ProjectAvatar } from '../../parts/project-marks/index.ts'
import { appState } from '../../stores/app-state/index.ts'
import { registeredTaskData } from '../../stores/tasks/index.ts'

interface TaskOption extends ComboboxOption {
  projectId: string
}

/** Returns the tasks in which an agent can start, the last changed first. Call it in an observer. */
function findTasks(): TaskOption[] {
  const tasks = [...appState.projects.projects.values()].flatMap(({ data: project, taskManager }) =>
    [...(taskManager?.tasks.values() ?? [])].flatMap(store => {
      const task = registeredTaskData(store)
      return project && task && !task.archivedAt ? { project, task } : []
    }),
  )
  return tasks
    .toSorted((a, b) => b.task.updatedAt.localeCompare(a.task.updatedAt))
    .map(({ project, task }) => ({
      value: task.id,
      label: `${appState.projects.labelOf(project)} / ${task.name}`,
      picture: <ProjectPicture project={project} />,
      projectId: project.id,
    }))
}

function ProjectPicture({ project: { type, name, logo } }: { project: Project }) {
  return type === 'ssh' && !logo ? <Cloud className="size-4" /> : <ProjectAvatar name={name} logo={logo} />
}

interface ProjectTaskComboboxProps {
  projectId: string
  taskId: string | null
  /** Only offers tasks of the current project. */
  isProjectFixed?: boolean
  onChange: (projectId: string, taskId: string) => void
}

/** Picks a task among those of all projects. */
export const ProjectTaskCombobox = observer((props: ProjectTaskComboboxProps) => {
  const { projectId, taskId, isProjectFixed = false, onChange } = props
  const options = findTasks().filter(option => !isProjectFixed || option.projectId === projectId)
  const chosen = options.find(option => option.value === taskId && option.projectId === projectId)
  return (
    <ComboboxPopover
      trigger={
        <PickerButton aria-label={`Project / Task: ${chosen?.label ?? 'none'}`}>
          {chosen ? (
            <span className="flex items-center gap-2">
              {chosen.picture}
              <span dir="auto" className="truncate">
                {chosen.label}
              </span>
            </span>
          ) : (
            <span className="text-foreground-passive">Select project / task…</span>
          )}
        </PickerButton>
      }
      placeholder="Search projects and tasks…"
      emptyText="No task found. An automation runs in a task, so create one first."
      items={options}
      value={chosen ?? null}
      onValueChange={({ value }) => onChange(options.find(option => option.value === value)!.projectId, value)}
    />
  )
})
