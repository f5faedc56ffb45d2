import { Folder } from 'lucide-react'

import { rpc } from '../../core/rpc/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { Button, buttonVariants, cn } from '../../core/ui/index.ts'

interface LocalDirectorySelectorProps {
  /** Title of the system's dialog. */
  title: string
  message: string
  path: string
  onPathChange: (path: string) => void
  placeholder?: string
  /** Whether the field gets the focus when the dialog opens. */
  autoFocus?: boolean
  /** The purpose of the folder. */
  'aria-label': string
}

/** Shows a local folder, which can be changed in the system's own dialog. */
export function LocalDirectorySelector({
  title,
  message,
  path,
  onPathChange,
  placeholder = 'Select a directory',
  autoFocus = false,
  'aria-label': label,
}: LocalDirectorySelectorProps) {
  async function choose(): Promise<void> {
    try {
      const chosen = await rpc.app.openSelectDirectoryDialog({ title, message })
      if (chosen) onPathChange(chosen)
    } catch (error) {
      toastFailure('Failed to choose a folder', error)
    }
  }

  return (
    <Button
      variant="outline"
      className="w-full justify-start pr-1 font-normal"
      title={path || undefined}
      data-autofocus={autoFocus || undefined}
      onClick={() => void choose()}
    >
      <Folder className="size-3.5 text-foreground-passive" />
      <span className="sr-only">{label}: </span>
      <span className={cn('min-w-0 flex-1 truncate text-left', !path && 'text-foreground-passive')}>
        {path || placeholder}
      </span>{' '}
      <span className={buttonVariants({ variant: 'outline', size: 'xs' })}>Choose</span>
    </Button>
  )
}
