/*
 * Shows the saved prompts as a list that can be searched and reordered, and opens the dialogs that
 * add, change or delete one. Each change is a function from the current list to a new one, handed
 * to `update`, which shows the result at once and saves it. As the function gets the list of that
 * moment, it can run again after a failed save. The search only narrows what is shown.
 */
import { Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'

import type { PromptLibraryPrompt } from '#shared/prompts.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { moveTo } from '../../core/row-drag/index.ts'
import { EmptyState, FailedState, IconButton } from '../../core/ui/index.ts'
import { PageHeader } from '../../parts/page/index.ts'
import { CreateButton, Grip, ItemList, ItemRow, ItemSkeleton, ListTools } from '../item-list/index.ts'
import { usePromptLibrary } from './use-prompt-library.ts'

const ROW_HEIGHT = 52

/**
 * Title and text are joined by a space, so a match may span both: title "Fix" with text "Do b" is
 * found by "x do". An empty search matches everything.
 */
function matchesSearch({ title, prompt }: PromptLibraryPrompt, search: string): boolean {
  return `${title} ${prompt}`.toLowerCase().includes(search.toLowerCase())
}

/** The prompts in the order in which the tasks offer them. */
export function PromptLibraryView() {
  const { value: prompts, isLoading, isLoaded, error, update, reload } = usePromptLibrary()
  const [search, setSearch] = useState('')
  const shown = prompts.filter(prompt => matchesSearch(prompt, search.trim()))

  const create = () =>
    showModal('promptModal', {
      // The id is made inside the change, so repeating it after a failed save gives the prompt
      // another id.
      onSuccess: texts => update(current => [...current, { id: crypto.randomUUID(), ...texts }]),
    })
  const edit = (entry: PromptLibraryPrompt) =>
    showModal('promptModal', {
      entry,
      // Spreading the texts over the current entry keeps its id and its place in the list.
      onSuccess: texts => update(current => current.map(each => (each.id === entry.id ? { ...each, ...texts } : each))),
    })
  const remove = ({ id, title }: PromptLibraryPrompt) =>
    showModal('confirmActionModal', {
      title: 'Delete prompt?',
      description: `"${title}" will be removed from the prompt library.`,
      confirmLabel: 'Delete',
      variant: 'destructive',
      onSuccess: () => update(current => current.filter(each => each.id !== id)),
    })
  const move = (from: PromptLibraryPrompt, to: PromptLibraryPrompt) =>
    update(current => {
      // A Map keeps the order of insertion, so its keys are the ids in list order. Only the ids
      // are moved, and the map then turns them back into prompts.
      const byId = new Map(current.map(each => [each.id, each]))
      return moveTo([...byId.keys()], from.id, to.id).map(id => byId.get(id)!)
    })
  // With a search, neighbours may be hidden, and a drop would have no clear place in the full
  // list. Spaces alone do not count as a search.
  const canMove = search.trim() === ''

  const renderRow = (prompt: PromptLibraryPrompt, tabIndex: number) => (
    <ItemRow
      control={canMove && <Grip name={prompt.title} tabIndex={tabIndex} />}
      name={prompt.title}
      description={prompt.prompt}
      tabIndex={tabIndex}
      onOpen={() => edit(prompt)}
      actions={
        <>
          <IconButton label={`Edit ${prompt.title}`} size="icon-xs" tabIndex={tabIndex} onClick={() => edit(prompt)}>
            <Pencil className="size-3.5" />
          </IconButton>
          <IconButton
            label={`Delete ${prompt.title}`}
            size="icon-xs"
            tabIndex={tabIndex}
            onClick={() => remove(prompt)}
          >
            <Trash2 className="size-3.5" />
          </IconButton>
        </>
      }
    />
  )
  const list = () => {
    if (isLoading) return <ItemSkeleton rowHeight={ROW_HEIGHT} />
    // This depends on missing data, not on `error`, so a list that is already cached stays visible
    // if loading it again fails.
    if (!isLoaded)
      return <FailedState label="Failed to load prompts" description={error?.message} onRetry={() => void reload()} />
    if (shown.length === 0) {
      const description = search ? 'No prompts match your search.' : 'No prompts available.'
      return <EmptyState label="No prompts" description={description} />
    }
    return (
      <ItemList
        label="Prompts"
        items={shown}
        keyOf={prompt => prompt.id}
        rowHeight={ROW_HEIGHT}
        indent={canMove ? 32 : 8}
        onMove={canMove ? move : undefined}
      >
        {renderRow}
      </ItemList>
    )
  }
  return (
    <>
      <PageHeader title="Prompts" description="Manage reusable prompts that can be sent from task prompt menus." />
      <ListTools search={search} onSearch={setSearch} placeholder="Search prompts...">
        <CreateButton label="New Prompt" disabled={!isLoaded} onClick={create} />
      </ListTools>
      {list()}
    </>
  )
}
