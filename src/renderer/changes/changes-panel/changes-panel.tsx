import { observer } from 'mobx-react-lite'
import { useState } from 'react'

import { nameSome } from '#shared/name-some.ts'

import { stopAsking, useAskedFocus } from '../../core/focus/index.ts'
import { useWorkMode } from '../../core/settings/index.ts'
import {
  Button,
  cn,
  FailedState,
  ListSkeleton,
  ResizablePanel,
  ResizablePanelGroup,
  useDelayedBoolean,
  withVisibleMarks,
} from '../../core/ui/index.ts'
import { PanelDivider } from '../../parts/layout/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { usePathStatus } from '../../projects/pickers/index.ts'
import { useRelocation } from '../../projects/relocation/index.ts'
import { askToEndWork } from '../../projects/task-actions/index.ts'
import { getProjectStore, getTaskManagerStore } from '../../stores/app-state/index.ts'
import type { ProjectStore } from '../../stores/projects/index.ts'
import { CommitStatusRow } from '../commit-card/index.ts'
import { PullRequestsSection } from '../pull-request/index.ts'
import { EverydayChangesPanel } from '../save-history/index.ts'
import { GitStatusSection } from './git-status-section.tsx'
import { StagedSection } from './staged-section.tsx'
import { UnstagedSection } from './unstaged-section.tsx'
import { SPACER, usePanelLayout } from './use-panel-layout.ts'

/** The changes in a task's folder, with everything to commit and push them. */
export const ChangesPanel = observer(() => {
  const { git } = useProvisionedTask().workspace
  const { workMode, isLoading } = useWorkMode()
  const [isRetrying, setRetrying] = useState(false)
  if (!git.hasData) {
    // Automatic retries are not shown as loading.
    if (git.error === undefined || isRetrying)
      return <ListSkeleton aria-busy rows={5} rowClassName="h-7" className="p-2" />
    const retry = () => {
      setRetrying(true)
      void git.fullStatus.load().finally(() => setRetrying(false))
    }
    return <FailedState label="Changes could not be read" description={git.error} onRetry={retry} />
  }
  if (isLoading) return null
  return (
    <div className="flex h-full flex-col">
      <OldStatusNotice />
      <LeftOutNotice />
      <div className="min-h-0 flex-1">{workMode === 'everyday' ? <EverydayChangesPanel /> : <GitChanges />}</div>
    </div>
  )
})

/** Git usually answers sooner, even in a very large working copy. */
const SLOW_MS = 10_000

/** Warns that the changes below may be outdated. */
const OldStatusNotice = observer(() => {
  const { git } = useProvisionedTask().workspace
  const isSlow = useDelayedBoolean(git.isLoading, SLOW_MS)
  if (git.error === undefined && !isSlow) return null
  return (
    <div role="status" className="shrink-0 border-b px-3 py-2 text-small wrap-anywhere text-foreground-muted">
      This may be out of date.
      <br />
      {git.error ?? 'Git has not answered for a while.'}
      {git.error !== undefined && <WayToGoOn />}
    </div>
  )
})

/** A way to go on if another program has moved or deleted the task's folder, or the project with its repository. */
const WayToGoOn = observer(() => {
  const { projectId, taskId, path, workspace } = useProvisionedTask()
  const project = getProjectStore(projectId)
  const { sshConnectionId: connectionId, connectionState } = workspace
  const machine = connectionId === undefined ? ({ type: 'local' } as const) : ({ type: 'ssh', connectionId } as const)
  const isReachable = connectionState === null || connectionState === 'connected'
  const { status } = usePathStatus(isReachable ? machine : undefined, path)
  // A task can have a machine of its own.
  const isBesideProject = connectionId === (project?.data?.type === 'ssh' ? project.data.connectionId : undefined)
  const { status: projectStatus } = usePathStatus(
    isReachable && isBesideProject ? machine : undefined,
    project?.data?.path ?? '',
  )
  if (project && projectStatus?.isDirectory === false) return <Relocation project={project} />
  if (!status || status.isGitRepo || status.problem !== undefined) return null
  const setUp = async () => {
    const tasks = getTaskManagerStore(projectId)
    // The task's screen shows what fails.
    await tasks?.teardownTask(taskId).catch(() => {})
    await tasks?.provisionTask(taskId).catch(() => {})
  }
  const ask = () => askToEndWork([taskId], { title: 'Set up task again', confirmLabel: 'Set up again' }, setUp)
  return (
    <Button variant="link" size="xs" className="mt-1 flex h-auto px-0" onClick={() => void ask()}>
      Set up again
    </Button>
  )
})

function Relocation({ project }: { project: ProjectStore }) {
  const { button, details } = useRelocation(project)
  return (
    <div className="mt-1">
      {button}
      {details}
    </div>
  )
}

/** Names what is in the folder but never committed with the rest, so that nobody relies on it. */
const LeftOutNotice = observer(() => {
  const { git } = useProvisionedTask().workspace
  const { workMode } = useWorkMode()
  const { ownRepositories: repositories } = git
  // Without the lists of files, these folders can't be staged by themselves.
  const folders = workMode === 'everyday' ? git.unstagedFileChanges.filter(({ fileCount }) => fileCount) : []
  if (repositories.length + folders.length === 0) return null
  return (
    <p role="status" className="shrink-0 border-b px-3 py-2 text-small wrap-anywhere text-foreground-muted">
      {repositories.length > 0 &&
        `${withVisibleMarks(nameSome(repositories))} ${repositories.length === 1 ? 'is a repository of its own' : 'are repositories of their own'}, and not committed here. `}
      {folders.length > 0 &&
        `Too many new files to be saved: ${withVisibleMarks(nameSome(folders.map(({ path }) => path)))}`}
    </p>
  )
})

const SECTIONS = [
  { id: 'unstaged', Section: UnstagedSection },
  { id: 'staged', Section: StagedSection },
  { id: 'pullRequests', Section: PullRequestsSection },
] as const

const GitChanges = observer(() => {
  const { taskView } = useProvisionedTask()
  const { changesView } = taskView.diffView
  const { expandedSections: expanded } = changesView
  const { groupRef, elementRef, isAnimated } = usePanelLayout(
    changesView,
    SECTIONS.map(({ id }) => id),
  )
  const { formSection } = changesView
  const hasCard = formSection !== undefined && expanded[formSection]
  // There is nothing to commit. The form that comes with an agent's next change must not take the keyboard.
  useAskedFocus('commit-message', formSection ? undefined : 'nothing', stopAsking)
  return (
    <div className="flex h-full flex-col">
      <ResizablePanelGroup
        id="changes-panel-group"
        orientation="vertical"
        className={cn(
          'min-h-0 flex-1',
          isAnimated &&
            'not-has-[>[data-separator=active]]:*:data-panel:transition-[flex-grow] not-has-[>[data-separator=active]]:*:data-panel:duration-(--motion-move)',
        )}
        disableCursor
        groupRef={groupRef}
        elementRef={elementRef}
      >
        {SECTIONS.flatMap(({ id, Section }, index) => {
          const before = SECTIONS[index - 1]
          return [
            before && (
              <PanelDivider
                key={`${id}-divider`}
                aria-label={`Resize the lists of changes`}
                disabled={!expanded[before.id] || !expanded[id]}
              />
            ),
            <ResizablePanel
              key={id}
              id={`changes-${id}`}
              collapsible
              collapsedSize="40px"
              minSize="150px"
              maxSize="100%"
              defaultSize="33%"
              // When the panel's height changes, closed sections keep theirs, and the open ones share the rest as before.
              groupResizeBehavior={expanded[id] ? 'preserve-relative-size' : 'preserve-pixel-size'}
            >
              <Section />
            </ResizablePanel>,
          ]
        })}
        <ResizablePanel id={SPACER} minSize="0%" maxSize="100%" defaultSize="0%" className="border-t" />
      </ResizablePanelGroup>
      {!hasCard && <CommitStatusRow />}
      <GitStatusSection />
    </div>
  )
})
