/*
 * Shows the small marks for files, changes, pull requests, agents, tasks and projects, with fixed
 * data in place of live stores. One sample pull request feeds the merge line and both badges, and
 * one partial task feeds the diff statistics. The actions of the task menu do no more than raise a
 * toast that names them.
 */
import type { PullRequest } from '#shared/pull-requests.ts'

import { toast } from '../../../src/renderer/core/toast/index.ts'
import { FileIcon, GitChangeStatusIcon } from '../../../src/renderer/parts/files/index.ts'
import { ProjectAvatar, tagChipColor, tagDotColor } from '../../../src/renderer/parts/project-marks/index.ts'
import { PrMergeLine, StatusIcon } from '../../../src/renderer/parts/pull-request-marks/index.ts'
import { ConnectionStatusDot } from '../../../src/renderer/parts/task-context/index.ts'
import {
  AgentStatusIndicator,
  CLISpinner,
  PrBadge,
  TaskContextMenu,
  TaskGitDiffStats,
} from '../../../src/renderer/projects/task-marks/index.ts'
import type { TaskStore } from '../../../src/renderer/stores/tasks/index.ts'
import { Row, Section } from './section.tsx'

/**
 * Three rows joined by flat into one list of 31 names. Each name is also the React key of its
 * icon, so a name may not be repeated across the rows.
 */
const FILES = [
  [
    'Dockerfile',
    '.gitignore',
    'store.ts',
    'page.tsx',
    'build.mjs',
    'index.html',
    'page.css',
    'page.scss',
    'package.json',
  ],
  ['ci.yml', 'README.md', 'run.py', 'main.go', 'lib.rs', 'index.php', 'app.rb', 'App.java', 'io.c', 'io.cpp', 'App.cs'],
  ['run.sh', 'App.vue', 'App.svelte', 'a.png', 'a.jpg', 'a.gif', 'a.webp', 'a.svg', 'a.bmp', 'a.ico', 'data.bin'],
].flat()

/**
 * Typed in full, so a new required field in PullRequest fails to compile here. The fields agree
 * with each other: the head repository differs from repositoryUrl, as isCrossRepository says. Both
 * times are taken when the module loads, createdAt 3 * 3,600,000 ms, or three hours, earlier, so
 * the pull request looks equally old on each visit.
 */
const PULL_REQUEST: PullRequest = {
  url: 'https://github.com/lantern-team/lantern/pull/238',
  provider: 'github',
  identifier: '#238',
  title: 'Keep drafts while there is no network',
  description: null,
  status: 'open',
  isDraft: false,
  author: null,
  labels: [],
  assignees: [],
  checks: [],
  hasHiddenChecks: false,
  additions: 212,
  deletions: 40,
  changedFiles: 9,
  commitCount: 3,
  mergeableStatus: null,
  mergeStateStatus: null,
  reviewDecision: null,
  createdAt: new Date(Date.now() - 3 * 3_600_000).toISOString(),
  updatedAt: new Date().toISOString(),
  baseRefOid: 'a'.repeat(40),
  headRefOid: 'b'.repeat(40),
  repositoryUrl: 'https://github.com/lantern-team/lantern',
  baseRefName: 'main',
  headRepositoryUrl: 'https://github.com/mira/lantern',
  isCrossRepository: true,
  headRefName: 'offline-drafts',
}

export function Changes() {
  // The file icons appear twice: all names at the default size, then four of them at size 20 for
  // comparison. The keys of the two rows do not clash, because each array is its own list to
  // React.
  return (
    <Section title="Changes and pull requests">
      <Row className="gap-3">
        {['added', 'modified', 'deleted', 'renamed', 'conflicted'].map(status => (
          <GitChangeStatusIcon key={status} status={status} />
        ))}
        <StatusIcon status="open" />
        <StatusIcon status="merged" />
        <StatusIcon status="closed" />
        <ConnectionStatusDot state="connected" />
        <ConnectionStatusDot state="reconnecting" />
        <ConnectionStatusDot state="disconnected" />
      </Row>
      <Row>
        {FILES.map(name => (
          <FileIcon key={name} filename={name} />
        ))}
      </Row>
      <Row>
        {['a.png', 'a.webp', 'store.ts', 'data.bin'].map(name => (
          <FileIcon key={name} filename={name} size={20} />
        ))}
      </Row>
      <PrMergeLine pr={PULL_REQUEST} />
    </Section>
  )
}

/** The part of a live task that its marks use. */
const TASK = {
  provisionedTask: { workspace: { git: { totalLinesAdded: 212, totalLinesDeleted: 1040 } } },
} as unknown as TaskStore

/**
 * Returns a handler instead of acting at once: say('Pinned') builds a function, and the toast
 * appears when the menu calls it. Calling toast directly in the props would raise it during
 * render. Arguments from the menu are ignored.
 */
const say = (title: string) => () => toast({ title })

/**
 * TaskContextMenu wraps the row that it belongs to. isPinned and isArchived are constants, so
 * choosing Pin shows a toast and leaves the menu as it was.
 */
export function Tasks() {
  // TaskGitDiffStats receives TASK, which is cast to TaskStore and holds just the two line counts.
  // The compiler cannot tell when a mark starts to read another field; that field would be
  // undefined at run time.
  return (
    <Section title="Agents and tasks">
      <Row>
        <AgentStatusIndicator status="working" />
        <AgentStatusIndicator status="awaiting-input" />
        <AgentStatusIndicator status="error" />
        <AgentStatusIndicator status="completed" />
        <AgentStatusIndicator status="interrupted" />
        <CLISpinner variant="2" />
      </Row>
      <TaskContextMenu
        taskId="fix"
        isPinned={false}
        canPin
        isArchived={false}
        branchName="tolvan/offline-drafts"
        worktreePath="/srv/worktrees/offline-drafts"
        onPin={say('Pinned')}
        onUnpin={say('Unpinned')}
        onRename={say('Renamed')}
        onArchive={say('Archived')}
        onDelete={say('Deleted')}
      >
        <div className="flex h-8 items-center gap-2 rounded-control bg-hover pr-1 pl-2">
          <span className="flex-1 truncate font-medium">offline-drafts</span>
          <TaskGitDiffStats task={TASK} />
          <PrBadge pr={PULL_REQUEST} variant="compact" />
          <AgentStatusIndicator status="awaiting-input" />
        </div>
      </TaskContextMenu>
      <Row>
        <PrBadge pr={PULL_REQUEST} />
      </Row>
    </Section>
  )
}

/**
 * The avatar names cover edge cases too: two words, a single letter and no letters at all. The
 * second frontend avatar, at a larger size, stands outside the mapped list, so it does not repeat
 * a key.
 */
export function Projects() {
  // Tag colours are looked up by the tag's text. tagChipColor returns a whole style object, while
  // tagDotColor returns one value that is used as the background; the dot for offline can be
  // compared with the chip of the same tag.
  return (
    <Section title="Projects and tags">
      <Row>
        {['lantern', 'kettle-api', 'frontend', 'paper boat', 'tidewater', 'a', ''].map(name => (
          <ProjectAvatar key={name} name={name} />
        ))}
        <ProjectAvatar name="frontend" className="size-8" />
      </Row>
      <Row className="gap-1">
        {['backend', 'work', 'frontend', 'customers', 'design', 'offline', 'urgent', 'school'].map(tag => (
          <span key={tag} style={tagChipColor(tag)} className="rounded-chip px-1.5 text-small">
            {tag}
          </span>
        ))}
        <span style={{ background: tagDotColor('offline') }} className="size-1.5 rounded-full" />
      </Row>
    </Section>
  )
}
