/*
 * Renders the form fields that decide on which branch a task works. The values come from the props
 * or from a `BranchSelectionState`, and changes go back through callbacks, so nothing here keeps a
 * choice of its own. Which controls appear depends on the values: a switch that would have no
 * effect is hidden, and a repository without commits gets a hint in place of the switches.
 */
import { ChevronDown, ChevronRight, GitBranch } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import type { ComponentProps } from 'react'

import type { BranchInfo } from '#shared/git.ts'

import {
  Collapsible,
  CollapsibleContent,
  CollapsibleTrigger,
  Field,
  FieldBox,
  FieldLabel,
  Label,
  MicroLabel,
  RadioGroup,
  RadioGroupItem,
  Switch,
} from '../../core/ui/index.ts'
import { getRepositoryStore } from '../../stores/app-state/index.ts'
import { BranchDisplay, getBranchLabel, ProjectBranchSelector } from '../branch-selector/index.ts'
import type { BranchSelectionState } from './branch-selection.ts'

/**
 * Includes the props of a button, so that a component that uses this row as its trigger can pass
 * handlers and attributes on to the element.
 */
interface BranchTriggerProps extends ComponentProps<'button'> {
  label: string
  branch: BranchInfo | undefined
  placeholder: string
}

/** A row that opens a list of branches. */
export function BranchTrigger({ label, branch, placeholder, ...props }: BranchTriggerProps) {
  const name = branch ? getBranchLabel(branch) : placeholder
  // `aria-label` and `className` come after the spread and can't be replaced by a caller, while
  // `type` can. The label reads, for example, "From Branch: main".
  return (
    <button
      type="button"
      {...props}
      aria-label={`${label}: ${name}`}
      className="flex h-13 items-center gap-2 px-3 text-left -outline-offset-2 hover:bg-hover"
    >
      <span className="flex min-w-0 flex-1 flex-col">
        <MicroLabel>{label}</MicroLabel>
        <span className="flex min-w-0 items-center gap-2">
          <GitBranch className="size-3.5 shrink-0 text-foreground-passive" />
          <span className="truncate">{name}</span>
        </span>
      </span>
      <ChevronDown className="-mr-1 size-3.5 shrink-0 text-foreground-passive" />
    </button>
  )
}

/**
 * The label stands beside the switch. The caller holds the value and has to pass the new one back
 * in.
 */
function SwitchField({ label, isOn, onChange }: { label: string; isOn: boolean; onChange: (isOn: boolean) => void }) {
  return (
    <Field orientation="horizontal">
      <Switch size="sm" checked={isOn} onCheckedChange={onChange} />
      <FieldLabel className="font-normal">{label}</FieldLabel>
    </Field>
  )
}

/** Says why there is no branch to start from, for example because the host is away. */
const BranchesFailure = observer(({ projectId }: { projectId: string }) => {
  // Without a repository store this is undefined too, and nothing is shown. Being an observer of
  // its own, this part follows the error even if the field around it isn't rendered again.
  const error = getRepositoryStore(projectId)?.branchesError
  return (
    error !== undefined && (
      <p role="alert" className="px-3 py-2 text-small wrap-anywhere text-destructive">
        The branches could not be read: {error}
      </p>
    )
  )
})

/**
 * `currentBranch` is `null` if it isn't known, and `isUnborn` stands for a repository that has no
 * commit yet. Without a `projectId` there is neither a list of branches nor an error to show.
 */
interface BranchPickerFieldProps {
  state: BranchSelectionState
  projectId: string | undefined
  currentBranch: string | null
  label?: string
  isUnborn?: boolean
}

/** Picks the branch that a task starts from, and whether it gets a branch of its own. */
export function BranchPickerField({
  state,
  projectId,
  currentBranch,
  label = 'From Branch',
  isUnborn = false,
}: BranchPickerFieldProps) {
  // The setters of `state` are passed on below as bare functions, so they must work without
  // `this`.
  const { selectedBranch, createBranchAndWorktree } = state
  // A task without a branch of its own works on the current branch, which is therefore shown as
  // fixed text. If a new branch is wanted, or the current one isn't known, the user picks from a
  // list. The switch for pushing needs both a new branch and `canPush`.
  return (
    <FieldBox>
      {!createBranchAndWorktree && currentBranch ? (
        <BranchDisplay label={label} branchName={currentBranch} />
      ) : (
        projectId && (
          <ProjectBranchSelector
            projectId={projectId}
            value={selectedBranch}
            onValueChange={state.setSelectedBranch}
            trigger={<BranchTrigger label={label} branch={selectedBranch} placeholder="Select a branch" />}
          />
        )
      )}
      {projectId && <BranchesFailure projectId={projectId} />}
      {isUnborn ? (
        <p className="px-3 py-2 text-small text-foreground-muted">
          Create an initial commit to enable branch-based tasks.
        </p>
      ) : (
        <Collapsible>
          <CollapsibleTrigger className="group flex h-8 w-full items-center gap-2 px-3 text-small text-foreground-muted -outline-offset-2 hover:text-foreground">
            <ChevronRight className="size-3 transition-transform group-data-panel-open:rotate-90" />
            Should create and push feature branch
          </CollapsibleTrigger>
          <CollapsibleContent>
            <div className="flex flex-col gap-3 px-3 pt-1 pb-3">
              <SwitchField
                label="Create task branch and worktree"
                isOn={createBranchAndWorktree}
                onChange={state.setCreateBranchAndWorktree}
              />
              {createBranchAndWorktree && state.canPush && (
                <SwitchField label="Push branch to remote" isOn={state.pushBranch} onChange={state.setPushBranch} />
              )}
            </div>
          </CollapsibleContent>
        </Collapsible>
      )}
    </FieldBox>
  )
}

/**
 * These strings are also the values of the radio buttons in `CheckoutModeGroup`. A new mode needs
 * an entry in both places.
 */
export type CheckoutMode = 'checkout' | 'new-branch'

/**
 * `disabled` applies to the radio buttons and the switch alike. `pushBranch` is shown only for
 * `new-branch`, but the caller keeps its value while the switch is hidden.
 */
interface CheckoutModeGroupProps {
  value: CheckoutMode
  onValueChange: (mode: CheckoutMode) => void
  pushBranch: boolean
  onPushBranchChange: (isOn: boolean) => void
  disabled: boolean
}

/** Picks whether a task works on a pull request's own branch, or on a new branch that starts from it. */
export function CheckoutModeGroup({
  value,
  onValueChange,
  pushBranch,
  onPushBranchChange,
  disabled,
}: CheckoutModeGroupProps) {
  // The cast to `CheckoutMode` holds because the group has only the two items below, whose values
  // are the members of that type.
  return (
    <div className="flex flex-col gap-3">
      <RadioGroup
        aria-label="Branch"
        disabled={disabled}
        value={value}
        onValueChange={mode => onValueChange(mode as CheckoutMode)}
      >
        <Label className="font-normal">
          <RadioGroupItem value="checkout" /> Checkout branch for review
        </Label>
        <Label className="font-normal">
          <RadioGroupItem value="new-branch" /> Create task branch and worktree
        </Label>
      </RadioGroup>
      {value === 'new-branch' && (
        <Field orientation="horizontal" disabled={disabled}>
          <Switch size="sm" checked={pushBranch} onCheckedChange={onPushBranchChange} />
          <FieldLabel className="font-normal">Push branch to remote</FieldLabel>
        </Field>
      )}
    </div>
  )
}
