import { ArrowUp, File, Folder } from 'lucide-react'
import { useCallback, useEffect, useRef, useState } from 'react'

import { errorMessage } from '#shared/error-message.ts'
import type { RemoteDirEntry } from '#shared/ssh.ts'

import { rpc } from '../../core/rpc/index.ts'
import {
  Combobox,
  ComboboxContent,
  ComboboxInput,
  ComboboxItem,
  ComboboxList,
  IconButton,
  Spinner,
} from '../../core/ui/index.ts'

interface RemoteDirectorySelectorProps {
  connectionId?: string
  value: string
  onChange: (path: string) => void
  'aria-label': string
}

interface Listing {
  entries: RemoteDirEntry[]
  isLoading: boolean
  error?: string
}

export function parentOf(path: string): string {
  return path.slice(0, path.lastIndexOf('/')) || '/'
}

/** Lists the folders on an SSH host. Ignores answers to earlier requests. */
function useListing(connectionId: string | undefined): Listing & { list: (path: string) => void } {
  const [listing, setListing] = useState<Listing>({ entries: [], isLoading: false })
  const latest = useRef(0)
  const list = useCallback(
    (path: string) => {
      const question = ++latest.current
      const show = (answer: Listing) => question === latest.current && setListing(answer)
      if (!connectionId) {
        show({ entries: [], isLoading: false })
        return
      }
      setListing(({ entries }) => ({ entries, isLoading: true }))
      rpc.ssh.listFiles({ connectionId, path: path || '/' }).then(
        entries => show({ entries, isLoading: false }),
        (error: unknown) =>
          show({ entries: [], isLoading: false, error: errorMessage(error) || 'Failed to list directory' }),
      )
    },
    [connectionId],
  )
  return { ...listing, list }
}

/** A path on an SSH host, which can be typed or picked folder by folder. */
export function RemoteDirectorySelector({
  connectionId,
  value,
  onChange,
  'aria-label': label,
}: RemoteDirectorySelectorProps) {
  const { entries, isLoading, error, list } = useListing(connectionId)
  const [isOpen, setOpen] = useState(false)
  const highlighted = useRef<RemoteDirEntry>(undefined)
  const first = useRef(value)
  useEffect(() => list(first.current), [list])

  function go(path: string): void {
    onChange(path)
    list(path)
  }

  return (
    <>
      <Combobox
        items={entries}
        filter={null}
        value={null}
        onValueChange={(entry: RemoteDirEntry | null) => entry && go(entry.path)}
        itemToStringLabel={({ name }: RemoteDirEntry) => name}
        inputValue={value}
        onInputValueChange={(path, { reason }) => {
          // Ignore other changes, which would set the text to the name of the chosen folder.
          if (reason === 'input-change') onChange(path)
        }}
        onItemHighlighted={entry => (highlighted.current = entry)}
        open={isOpen}
        onOpenChange={(open, { reason }) => {
          // Keep the list open, which then shows the contents of the chosen folder.
          if (reason === 'item-press') return
          if (open && !isOpen) list(value)
          setOpen(open)
        }}
        disabled={!connectionId}
      >
        <ComboboxInput
          className="h-8"
          aria-label={label}
          placeholder="/home/user/project"
          showTrigger={false}
          disabled={!connectionId}
          onKeyDown={event => {
            if (event.key === 'Escape' && isOpen) {
              // While the list is empty, Escape would close the dialog instead.
              event.preventBaseUIHandler()
              event.stopPropagation()
              setOpen(false)
            }
            if (event.key !== 'Enter' || event.metaKey || event.ctrlKey || highlighted.current) return
            event.preventDefault()
            // By default, Enter would close the list.
            event.preventBaseUIHandler()
            list(value)
            setOpen(true)
          }}
        />
        <ComboboxContent aria-label="Folders">
          <div className="flex h-9 items-center gap-1 border-b px-1">
            <IconButton
              label="Up"
              size="icon-xs"
              disabled={value === '/' || isLoading}
              onClick={() => go(parentOf(value))}
            >
              <ArrowUp />
            </IconButton>
            <span className="min-w-0 flex-1 truncate font-mono text-small text-foreground-muted">{value || '/'}</span>
            {isLoading && <Spinner size="sm" className="mr-1 size-3.5" />}
          </div>
          {entries.length === 0 && !isLoading && (
            <p role="status" className="px-3 py-4 text-center text-small wrap-anywhere text-foreground-passive">
              {error ?? 'Empty directory'}
            </p>
          )}
          <ComboboxList className="max-h-60">
            {(entry: RemoteDirEntry) => (
              <ComboboxItem key={entry.path} value={entry} disabled={entry.type !== 'directory'} className="pr-2">
                {entry.type === 'directory' ? <Folder /> : <File />}
                <span className="min-w-0 flex-1 truncate">{entry.name}</span>
                {entry.type === 'file' && <small>{(entry.size / 1024).toFixed(1)} KB</small>}
              </ComboboxItem>
            )}
          </ComboboxList>
        </ComboboxContent>
      </Combobox>
      {!connectionId && (
        <p className="text-small text-foreground-passive">Select an SSH connection to browse remote directories.</p>
      )}
    </>
  )
}
