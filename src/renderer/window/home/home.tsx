import { FolderOpen, Plus, type LucideIcon } from 'lucide-react'
import { useId } from 'react'

import { GitHubMark } from '../../core/images/index.ts'
import { useShowModal } from '../../core/modal-host/index.ts'
import type { ModalArgs } from '../../core/modals/index.ts'
import { useWorkMode, type WorkMode } from '../../core/settings/index.ts'
import { cn } from '../../core/ui/index.ts'
import { Titlebar } from '../../parts/layout/index.ts'
import logoDark from './logo-dark.svg'
import logoLight from './logo-light.svg'

interface Action {
  label: string
  description: string
  icon: LucideIcon | typeof GitHubMark
  modalArgs: ModalArgs<'addProjectModal'>
}

const DEV_ACTIONS: Action[] = [
  {
    label: 'Open project',
    description: 'Pick a local folder',
    icon: FolderOpen,
    modalArgs: { strategy: 'local', mode: 'pick' },
  },
  {
    label: 'Create New Project',
    description: 'Start from a GitHub repository',
    icon: Plus,
    modalArgs: { strategy: 'local', mode: 'new' },
  },
  {
    label: 'Clone from GitHub',
    description: 'Download a project by URL',
    icon: GitHubMark,
    modalArgs: { strategy: 'local', mode: 'clone' },
  },
]

const EVERYDAY_ACTIONS: Action[] = [
  {
    label: 'Open a project',
    description: 'Pick an existing folder on your computer',
    icon: FolderOpen,
    modalArgs: { strategy: 'local', mode: 'pick' },
  },
  {
    label: 'Clone from GitHub',
    description: 'Download a project using its URL',
    icon: GitHubMark,
    modalArgs: { strategy: 'local', mode: 'clone' },
  },
]

const GREETINGS: Record<WorkMode, { tagline: string; description: string; actions: Action[] }> = {
  dev: {
    tagline: 'Agentic Development Environment',
    description: 'Select a project to get started with your agentic workflow.',
    actions: DEV_ACTIONS,
  },
  everyday: {
    tagline: 'Your AI-powered workspace',
    description: 'Open a project and describe what you need done — Tolvan takes care of the rest.',
    actions: EVERYDAY_ACTIONS,
  },
}

export function HomeTitlebar() {
  return <Titlebar />
}

/** The logo, with a highlight that passes over it once. */
function Logo() {
  return (
    <div className="relative mb-7 h-12">
      <img className="h-full dark:hidden" src={logoLight} alt="Tolvan" />
      <img className="hidden h-full dark:block" src={logoDark} alt="Tolvan" />
      <div
        className="absolute inset-0 animate-shine bg-linear-100 from-transparent from-40% via-shine to-transparent to-60% bg-size-[300%_100%] bg-no-repeat mask-contain mask-center mask-no-repeat motion-reduce:hidden"
        style={{ maskImage: `url("${logoLight}")` }}
      />
    </div>
  )
}

/** A card that can be clicked anywhere. The accessible name of its button is only the label. */
function HomeProjectAction({
  label,
  description,
  icon: Icon,
  onClick,
}: Omit<Action, 'modalArgs'> & { onClick: () => void }) {
  const descriptionId = useId()
  return (
    <div className="relative flex flex-col rounded-panel border p-3 text-left transition-colors hover:bg-hover lg:p-4">
      <Icon className="mb-3 size-5 text-foreground-muted" />
      <button
        type="button"
        aria-describedby={descriptionId}
        className="text-left font-medium outline-none after:absolute after:inset-0 after:rounded-panel focus-visible:after:outline-2 focus-visible:after:outline-offset-1 focus-visible:after:outline-accent"
        onClick={onClick}
      >
        {label}
      </button>
      <span id={descriptionId} className="text-small text-balance text-foreground-passive">
        {description}
      </span>
    </div>
  )
}

export function HomeMainPanel() {
  const { workMode, isLoading } = useWorkMode()
  const { tagline, description, actions } = GREETINGS[workMode]
  const openAddProject = useShowModal('addProjectModal')
  return (
    <div className="flex flex-1 overflow-y-auto px-4 pb-20">
      <div className="m-auto flex w-full flex-col items-center text-center">
        <Logo />
        <div className={cn('contents', isLoading && 'invisible')}>
          <h1 className="text-title font-medium">{tagline}</h1>
          <p className="mt-1 text-foreground-muted">{description}</p>
          <div className="mt-8 grid w-full max-w-130 auto-cols-fr grid-flow-col gap-2">
            {actions.map(({ modalArgs, ...action }) => (
              <HomeProjectAction key={action.label} {...action} onClick={() => openAddProject(modalArgs)} />
            ))}
          </div>
        </div>
      </div>
    </div>
  )
}
