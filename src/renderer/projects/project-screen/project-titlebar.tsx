import { ChevronDown, ExternalLink, Globe, Trash2 } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { GitHubMark } from '../../core/images/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  Separator,
} from '../../core/ui/index.ts'
import { Titlebar, useParams } from '../../parts/layout/index.ts'
import { ProjectAvatar } from '../../parts/project-marks/index.ts'
import { getProjectStore, getRepositoryStore } from '../../stores/app-state/index.ts'
import type { ProjectStore } from '../../stores/projects/index.ts'
import { askToRemoveProject } from '../project-actions/index.ts'
import { describeRemote } from '../project-settings/index.ts'

export const ProjectTitlebar = observer(() => {
  const project = getProjectStore(useParams('project').params.projectId ?? '')
  return <Titlebar leftSlot={project && <ProjectTitlebarLeft project={project} />} />
})

const ProjectTitlebarLeft = observer(({ project }: { project: ProjectStore }) => {
  const { id, name, data, state } = project
  const title = (
    <>
      <ProjectAvatar name={name} logo={data?.logo} />
      <span dir="auto" className="truncate font-medium">
        {name}
      </span>
    </>
  )
  if (state !== 'mounted')
    return <div className="flex min-w-0 items-center gap-2 border border-transparent px-2">{title}</div>
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger
          render={
            <Button variant="ghost" size="sm" className="min-w-0 shrink gap-2 text-foreground">
              {title}
              <ChevronDown className="size-3.5 text-foreground-passive" />
            </Button>
          }
        />
        <DropdownMenuContent className="w-auto min-w-36">
          <DropdownMenuItem variant="destructive" onClick={() => askToRemoveProject(id)}>
            <Trash2 /> Remove Project
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <RemoteLink projectId={id} />
    </>
  )
})

const RemoteLink = observer(({ projectId }: { projectId: string }) => {
  const address = getRepositoryStore(projectId)?.configuredRemote.url
  if (!address) return null
  const { label, isGitHub, page } = describeRemote(address)
  const name = (
    <>
      {isGitHub ? <GitHubMark className="size-4" /> : <Globe className="size-4 shrink-0" />}
      <span className="truncate">{label}</span>
    </>
  )
  return (
    <>
      <Separator orientation="vertical" className="mx-1 h-4 data-[orientation=vertical]:self-center" />
      {page === undefined ? (
        <div className="flex min-w-0 items-center gap-1.5 px-2 text-foreground-muted">{name}</div>
      ) : (
        <Button
          variant="ghost"
          size="sm"
          className="group/remote min-w-0 shrink"
          onClick={() => void rpc.app.openExternal(page)}
        >
          {name}
          <ExternalLink className="size-3.5 opacity-0 transition-opacity group-hover/remote:opacity-100 group-focus-visible/remote:opacity-100" />
        </Button>
      )}
    </>
  )
})
