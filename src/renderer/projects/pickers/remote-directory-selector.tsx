/*
 * Lets a person type a path on an SSH host or walk through its folders in a list below the field.
 * The parent owns the text, while useRemoteListing owns the listed folder and its entries, so the
 * two can differ for a moment. Typing changes the text and makes the listing follow after a pause;
 * picking a folder, going up or pressing Enter lists at once. What is typed behind the listed
 * folder filters the entries, and a leading "~" is replaced as soon as the home folder is known.
 */
import { ArrowUp, File, Folder } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'

import type { RemoteDirEntry } from '#shared/ssh.ts'

import {
  Combobox,
  ComboboxContent,
  ComboboxInput,
  ComboboxItem,
  ComboboxList,
  IconButton,
  Spinner,
} from '../../core/ui/index.ts'
import { useRemoteListing } from './remote-listing.ts'

interface RemoteDirectorySelectorProps {
  connectionId?: string
  value: string
  onChange: (path: string) => void
  'aria-label': string
}

/**
 * Cuts off the last part: '/home/ada' gives '/home'. For '/srv' nothing is left, so the root is
 * returned.
 */
export function parentOf(path: string): string {
  return path.slice(0, path.lastIndexOf('/')) || '/'
}

/** What is typed behind the path of the listed folder. */
function nameIn(folder: string, typed: string): string {
  // The root already ends in a slash, and a second one would never match. With folder '/srv',
  // '/srv/d' leaves 'd'.
  const start = folder.endsWith('/') ? folder : `${folder}/`
  const name = typed.startsWith(start) ? typed.slice(start.length) : typed
  // A slash that is left means that the text points to some other place, so nothing is filtered.
  // This also shows all entries of '/srv' while the text is exactly '/srv', as it is after picking
  // that folder.
  return name.includes('/') ? '' : name.toLowerCase()
}

/** A path on an SSH host, which can be typed or picked folder by folder, beginning at the home folder. */
export function RemoteDirectorySelector({
  connectionId,
  value,
  onChange,
  'aria-label': label,
}: RemoteDirectorySelectorProps) {
  const { path: folder, entries, isLoading, error, home, list, follow } = useRemoteListing(connectionId)
  const [isOpen, setOpen] = useState(false)
  // The entry that Enter would pick, or undefined. A ref is enough, because it is read in the key
  // handler and not while rendering.
  const highlighted = useRef<RemoteDirEntry>(undefined)
  const first = useRef(value)
  // Runs on mount and again when connectionId changes, as list is a new function just then.
  // Reading the ref keeps typing from starting this effect. An empty value lists the home folder,
  // which also makes home known.
  useEffect(() => list(first.current), [list])
  const typedName = nameIn(folder, value)
  const matching = entries.filter(entry => entry.name.toLowerCase().startsWith(typedName))

  const change = useRef(onChange)
  // Must stand before the next effect, which calls change.current: effects run in order, so it
  // gets the newest onChange without depending on it.
  useEffect(() => void (change.current = onChange))
  useEffect(() => {
    // Matches '~' alone or before a slash, so a name such as '~ada' is left as typed. With home
    // '/home/ada', '~/app/' becomes '/home/ada/app/', which no longer matches and ends the effect.
    if (home === undefined || !/^~(\/|$)/.test(value)) return
    // Only shells know "~".
    const path = home + value.slice(1)
    change.current(path)
    // For '~' alone the home folder itself is wanted, whereas follow would take its last part for
    // a name and list the folder above it.
    if (path === home) list(home)
    else follow(path)
  }, [home, value, list, follow])

  function go(path: string): void {
    onChange(path)
    list(path)
  }

  return (
    <>
      <Combobox
        items={matching}
        filter={null}
        value={null}
        onValueChange={(entry: RemoteDirEntry | null) => entry && go(entry.path)}
        itemToStringLabel={({ name }: RemoteDirEntry) => name}
        inputValue={value}
        onInputValueChange={(path, { reason }) => {
          // Ignore other changes, which would set the text to the name of the chosen folder.
          if (reason !== 'input-change') return
          onChange(path)
          // A closed list may show an old state of the folder, so the first change that opens it
          // asks again even for the same folder.
          follow(path, !isOpen)
        }}
        onItemHighlighted={entry => (highlighted.current = entry)}
        open={isOpen}
        onOpenChange={(open, { reason }) => {
          // Keep the list open, which then shows the contents of the chosen folder.
          if (reason === 'item-press') return
          // Typing has already asked for the right folder, and `value` is still the text before it.
          if (open && !isOpen && reason !== 'input-change') list(value)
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
              // Keeps the key from reaching a dialog around the field, so the first Escape closes
              // just the list.
              event.stopPropagation()
              setOpen(false)
            }
            // With a highlighted entry Enter is left to the combobox, which picks it. Otherwise it
            // lists the typed text itself.
            if (event.key !== 'Enter' || event.metaKey || event.ctrlKey || highlighted.current) return
            event.preventDefault()
            // By default, Enter would close the list.
            event.preventBaseUIHandler()
            // Takes the whole text as a folder: typing '/srv' has listed '/', and Enter now lists
            // '/srv'. This also cancels a request still waiting for the typing pause.
            list(value)
            setOpen(true)
          }}
        />
        <ComboboxContent aria-label="Folders">
          <div className="flex h-9 items-center gap-1 border-b px-1">
            <IconButton
              label="Up"
              size="icon-xs"
              disabled={folder === '/' || isLoading}
              onClick={() => go(parentOf(folder))}
            >
              <ArrowUp />
            </IconButton>
            <span className="min-w-0 flex-1 truncate font-mono text-small text-foreground-muted">{folder}</span>
            {isLoading && <Spinner size="sm" className="mr-1 size-3.5" />}
          </div>
          {matching.length === 0 && !isLoading && (
            <p role="status" className="px-3 py-4 text-center text-small wrap-anywhere text-foreground-passive">
              {error ?? (entries.length === 0 ? 'Empty directory' : 'No folder begins like this')}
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
