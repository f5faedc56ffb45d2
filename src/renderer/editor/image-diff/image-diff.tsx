import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { observer } from 'mobx-react-lite'
import { useEffect, useRef, useState } from 'react'

import { gitRefToString, type GitRef } from '#shared/git.ts'

import { Separator } from '../../core/ui/index.ts'
import { DrawnImage } from '../../parts/drawings/index.ts'
import { formatBytes } from '../../parts/files/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { lookForChanges } from '../../stores/models/index.ts'
import { loadImage, type ImageSideState } from './load-image.ts'

interface Side {
  path: string
  /** Missing for the file on disk. */
  ref?: GitRef
}

/** Shows two versions of an image side by side. */
export function ImageDiff({ sides: { original, modified } }: { sides: { original: Side; modified: Side } }) {
  return (
    <div className="flex size-full">
      <ImageSide key={`original ${original.path}`} label="Original" whenMissing="File added" side={original} />
      <Separator orientation="vertical" />
      <ImageSide key={`modified ${modified.path}`} label="Modified" whenMissing="File deleted" side={modified} />
    </div>
  )
}

interface ImageSideProps {
  label: string
  whenMissing: string
  side: Side
}

const ImageSide = observer(({ label, whenMissing, side: { path, ref } }: ImageSideProps) => {
  const { projectId, workspaceId, workspace } = useProvisionedTask()
  const isFile = ref === undefined
  const isFixed = ref?.kind === 'commit' && ref.sha !== 'HEAD'
  const { data: state, refetch } = useQuery({
    queryKey: ['image-diff', projectId, workspaceId, path, ref && gitRefToString(ref)],
    queryFn: () => loadImage({ projectId, workspaceId, filePath: path }, ref),
    // Changes are detected below.
    staleTime: Infinity,
    placeholderData: keepPreviousData,
  })

  const seen = useRef<string>(undefined)
  const changedAt = isFixed ? 0 : workspace.git.fullStatus.lastUpdatedAt
  useEffect(() => {
    const read = () => refetch({ cancelRefetch: false })
    if (!isFile) {
      if (changedAt > 0) void read()
      return undefined
    }
    // Compares the file's timestamp instead of reloading with each git status. The status changes all the time while an
    // agent works, and images can be large.
    return lookForChanges(
      { projectId, workspaceId, filePath: path },
      {
        getStamp: () => seen.current,
        read: async stamp => {
          const { data } = await read()
          seen.current = data?.status === 'unavailable' ? undefined : stamp
        },
      },
    )
  }, [isFile, changedAt, projectId, workspaceId, path, refetch])
  return (
    <section aria-label={label} className="flex min-w-0 flex-1 flex-col">
      <header className="flex h-8 shrink-0 items-center justify-between px-4 font-mono text-caption text-foreground-passive">
        <h2 className="uppercase">{label}</h2>
        {state?.status === 'ready' && formatBytes(state.size)}
      </header>
      <div className="flex min-h-0 flex-1 items-center justify-center overflow-auto p-4 text-small text-foreground-muted">
        <ImageSideContent key={state?.status === 'ready' ? state.dataUrl : ''} {...{ label, whenMissing, state }} />
      </div>
    </section>
  )
})

const REASONS: Record<Extract<ImageSideState, { status: 'unavailable' }>['reason'], string> = {
  ssh: 'Preview unavailable on SSH workspaces',
  unsupported: 'Preview unavailable for this format',
  'too-large': 'Preview unavailable — file is too large',
  'lfs-pointer': 'Preview unavailable — Git LFS smudge filter not applied',
  'git-error': 'Preview unavailable',
}

function ImageSideContent({ label, whenMissing, state }: Omit<ImageSideProps, 'side'> & { state?: ImageSideState }) {
  const [isBroken, setIsBroken] = useState(false)
  if (!state) return <p className="animate-late">Loading…</p>
  if (state.status === 'missing') return whenMissing
  if (state.status === 'unavailable') return REASONS[state.reason]
  if (isBroken) return 'Failed to decode image'
  return (
    <DrawnImage src={state.dataUrl} alt={label} className="max-h-full max-w-full" onError={() => setIsBroken(true)} />
  )
}
