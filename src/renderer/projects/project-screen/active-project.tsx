import { Info } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { useWorkMode } from '../../core/settings/index.ts'
import { IconButton } from '../../core/ui/index.ts'
import { Page, PageHeader, PageTabs } from '../../parts/page/index.ts'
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
  const pages = Object.fromEntries(Object.entries(PAGES).filter(([view]) => view !== hidden))
  return (
    <Page tabs={<PageTabs<ProjectView> label="Project" tabs={pages} current={shown} onChange={setProjectView} />}>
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
    </Page>
  )
})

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
