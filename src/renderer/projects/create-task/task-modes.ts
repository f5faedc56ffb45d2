import { useQuery } from '@tanstack/react-query'
import { useId, useState } from 'react'

import type { BranchInfo } from '#shared/git.ts'
import type { Issue } from '#shared/issues.ts'
import type { PullRequest } from '#shared/pull-requests.ts'
import type { CreateTaskParams } from '#shared/tasks.ts'

import { rpc } from '../../core/rpc/index.ts'
import { useAppSettingsKey } from '../../core/settings/index.ts'
import {
  useBranchSelection,
  useTaskName,
  type BranchSelectionState,
  type CheckoutMode,
  type TaskNameState,
  getIssueTaskName,
  normalizeTaskName,
} from '../task-fields/index.ts'
import { resolveBranchLikeTaskStrategy, resolvePullRequestTaskStrategy } from './task-strategy.ts'

/** The state of the chosen project's repository. */
export interface TaskSource {
  projectId: string | undefined
  defaultBranch: BranchInfo | undefined
  isUnborn: boolean
  mayHaveRemote: boolean
  currentBranch: string | null
}

type TaskOrigin = Pick<CreateTaskParams, 'name' | 'sourceBranch' | 'strategy' | 'linkedIssue' | 'initialStatus'>

interface ModeState {
  name: TaskNameState
  branch: BranchSelectionState
  /** What the task is created from. Undefined while something is missing. */
  origin: TaskOrigin | undefined
}

export interface FromIssueMode extends ModeState {
  linkedIssue: Issue | undefined
  setLinkedIssue: (issue: Issue | undefined) => void
}

export interface FromPullRequestMode extends ModeState {
  linkedPR: PullRequest | undefined
  setLinkedPR: (pr: PullRequest | undefined) => void
  checkoutMode: CheckoutMode
  setCheckoutMode: (mode: CheckoutMode) => void
}

/** State that belongs to one project. For all other projects, the value is `other`. */
function useProjectState<T>(projectId: string | undefined, first: T, other: T): [T, (value: T) => void] {
  const [state, setState] = useState({ projectId, value: first })
  return [state.projectId === projectId ? state.value : other, value => setState({ projectId, value })]
}

interface NameRequest {
  /** Identifies the request. If undefined, no name is requested. */
  source: string | undefined
  title?: string
  description?: string | null
}

/** Requests a generated name, if this is enabled in the settings. */
function useGeneratedName({ source, title, description }: NameRequest): { generatedName?: string; isPending: boolean } {
  const { value: setting, isLoading } = useAppSettingsKey('tasks')
  // Off while the setting loads, so that nothing happens that the person has disabled.
  const isWanted = setting?.autoGenerateName === true && source !== undefined
  const { data, isPending } = useQuery({
    queryKey: ['generateTaskName', title ?? source, description ?? null],
    queryFn: () => rpc.tasks.generateTaskName({ title, description: description ?? undefined }),
    enabled: isWanted,
    staleTime: Infinity,
    refetchOnWindowFocus: false,
  })
  return {
    generatedName: isWanted ? data : undefined,
    isPending: source !== undefined && (isLoading || (isWanted && isPending)),
  }
}

function branchOrigin(name: TaskNameState, branch: BranchSelectionState, isUnborn: boolean): TaskOrigin | undefined {
  const taskName = normalizeTaskName(name.taskName)
  const { selectedBranch: sourceBranch } = branch
  if (!taskName || !sourceBranch || name.isPending) return undefined
  const strategy = resolveBranchLikeTaskStrategy({ isUnborn, taskBranch: taskName, ...branch })
  return { name: taskName, sourceBranch, strategy }
}

export function useFromBranchMode(source: TaskSource, forceNoWorktree: boolean): ModeState {
  // Each time the dialog opens, another random name is suggested.
  const opening = `random:${useId()}:${useState(() => crypto.randomUUID())[0]}`
  const name = useTaskName({ ...useGeneratedName({ source: opening }), resetKey: source.projectId })
  const branch = useBranchSelection({ ...source, forceNoWorktree })
  return { name, branch, origin: branchOrigin(name, branch, source.isUnborn) }
}

export function useFromIssueMode(source: TaskSource): FromIssueMode {
  const { projectId } = source
  const [linkedIssue, setLinkedIssue] = useProjectState<Issue | undefined>(projectId, undefined, undefined)
  const trackersName = getIssueTaskName(linkedIssue)
  const key = linkedIssue && `${linkedIssue.provider}:${linkedIssue.identifier}:${linkedIssue.url}`
  const generated = useGeneratedName({ ...linkedIssue, source: trackersName ? undefined : key })
  const name = useTaskName({
    ...(trackersName ? { generatedName: trackersName } : generated),
    source: key,
    resetKey: projectId,
  })
  const branch = useBranchSelection(source)
  const origin = linkedIssue && branchOrigin(name, branch, source.isUnborn)
  return { name, branch, linkedIssue, setLinkedIssue, origin: origin && { ...origin, linkedIssue } }
}

export function useFromPullRequestMode(source: TaskSource, initialPR: PullRequest | undefined): FromPullRequestMode {
  const { projectId } = source
  const [linkedPR, setLinkedPR] = useProjectState(projectId, initialPR, undefined)
  const [checkoutMode, setCheckoutMode] = useProjectState<CheckoutMode>(projectId, 'checkout', 'checkout')
  const generated = useGeneratedName({
    source: linkedPR?.url,
    title: linkedPR?.title,
    description: linkedPR?.description,
  })
  const name = useTaskName({ ...generated, source: linkedPR?.url, resetKey: projectId })
  const branch = useBranchSelection({ ...source, currentBranch: null })
  const taskName = normalizeTaskName(name.taskName)
  const isReady = linkedPR && taskName && !name.isPending
  return {
    name,
    branch,
    linkedPR,
    setLinkedPR,
    checkoutMode,
    setCheckoutMode,
    origin: isReady
      ? {
          name: taskName,
          sourceBranch: { type: 'local', branch: linkedPR.headRefName },
          strategy: resolvePullRequestTaskStrategy({
            checkoutMode,
            pr: linkedPR,
            taskBranch: taskName,
            pushBranch: branch.pushBranch,
          }),
          initialStatus: linkedPR.status === 'open' && !linkedPR.isDraft ? 'review' : undefined,
        }
      : undefined,
  }
}
