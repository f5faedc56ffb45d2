import { Info } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import type { ReactNode } from 'react'

import { useWorkMode } from '../../core/settings/index.ts'
import { cn, IconButton } from '../../core/ui/index.ts'
import type { MountedProject, ProjectView } from '../../stores/projects/index.ts'
import { PullRequestView } from '../project-pull-requests/index.ts'
import { SettingsPanel } from '../project-settings/index.ts'
import { TaskList } from '../task-list/index.ts'

const PAGES: Record<ProjectView, string> = { tasks: 'Tasks', 'pull-request': 'Pull Requests', settings: 'Settings' }

/** The pages of an open project, beginning with the one that was shown last. */
export const ActiveProject = observer(({ project }: { project: MountedProject }) => {
  const { activeView, setProjectView } = project.view
  const hidden = useWorkMode().workMode === 'everyday' ? 'pull-request' : undefined
  const shown = activeView === hidden ? 'tasks' : activeView
  return (
    <div className="@container flex min-h-0 flex-1">
      <div className="mx-auto flex w-full max-w-[1060px] min-w-0 flex-col gap-3 px-4 pt-3 @min-[720px]:flex-row @min-[720px]:gap-10 @min-[720px]:px-6 @min-[720px]:pt-8">
        <nav
          aria-label="Project"
          className="-ml-2 flex shrink-0 @min-[720px]:ml-0 @min-[720px]:w-40 @min-[720px]:flex-col"
        >
          {Object.entries(PAGES)
            .filter(([view]) => view !== hidden)
            .map(([view, label]) => (
              <button
                key={view}
                type="button"
                aria-current={view === shown ? 'page' : undefined}
                className={cn(
                  'h-7 rounded-control px-2 text-left text-foreground-muted transition-colors hover:bg-hover',
                  view === shown && 'bg-selected text-foreground hover:bg-selected',
                )}
                onClick={() => setProjectView(view as ProjectView)}
              >
                {label}
              </button>
            ))}
        </nav>
        <div className="flex min-h-0 min-w-0 flex-1 flex-col">
          {shown === 'tasks' && (
            <>
              <PageHeader title="Tasks" description="Manage and track your project's tasks." mark={<TaskHint />} />
              <TaskList project={project} />
            </>
          )}
          {shown === 'pull-request' && (
            <>
              <PageHeader title="Pull Requests" description="Review and manage pull requests for this project." />
              <PullRequestView projectId={project.data.id} />
            </>
          )}
          {shown === 'settings' && <SettingsPanel projectId={project.data.id} />}
        </div>
      </div>
    </div>
  )
})

function PageHeader({ title, description, mark }: { title: string; description: string; mark?: ReactNode }) {
  return (
    // In a narrow window the title is only for screen readers, because the page's tab already shows it.
    <header className="sr-only shrink-0 @min-[720px]:not-sr-only @min-[720px]:pb-5">
      <h1 className="flex items-center gap-1 text-page font-medium">
        {title} {mark && <span className="hidden @min-[720px]:inline">{mark}</span>}
      </h1>
      <p className="text-foreground-muted">{description}</p>
    </header>
  )
}

/** Explains the word "task" to new users. */
function TaskHint() {
  if (useWorkMode().workMode !== 'everyday') return null
  return (
    <IconButton
      size="icon-xs"
      side="right"
      label="A task is a focused session where you describe what you want done and the AI works on it for you."
    >
      <Info className="size-3.5" />
    </IconButton>
  )
}
