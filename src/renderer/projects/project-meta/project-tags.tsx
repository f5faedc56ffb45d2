import { Plus } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'

import { rpc } from '../../core/rpc/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import {
  Combobox,
  ComboboxChip,
  ComboboxChips,
  ComboboxChipsInput,
  ComboboxContent,
  ComboboxEmpty,
  ComboboxItem,
  ComboboxList,
  useComboboxAnchor,
} from '../../core/ui/index.ts'
import { tagChipColor } from '../../parts/project-marks/index.ts'
import { appState } from '../../stores/app-state/index.ts'

const normalize = (tag: string) => tag.trim().toLowerCase()

interface ProjectTagsProps {
  projectId: string
  initialTags: readonly string[]
  disabled: boolean
}

/** The project's tags, and a field to add more. */
export function ProjectTags({ projectId, initialTags, disabled }: ProjectTagsProps) {
  const [tags, setTags] = useState(initialTags)
  const [allTags, setAllTags] = useState<readonly string[]>([])
  const [text, setText] = useState('')
  const anchor = useComboboxAnchor()
  const highlighted = useRef<string>(undefined)
  useEffect(() => {
    // If this fails, there are only no suggestions.
    rpc.projects.getAllTags().then(setAllTags, () => {})
  }, [])

  const typed = normalize(text)
  const suggestions = allTags.filter(tag => !tags.includes(tag) && tag.includes(typed))
  const isNew = typed !== '' && suggestions.length === 0 && !tags.includes(typed)
  const items = isNew ? [typed] : suggestions

  /** Shows the change at once, and undoes it when it can't be saved. */
  async function change(next: readonly string[], send: () => Promise<unknown>): Promise<void> {
    setTags(next)
    try {
      await send()
      appState.sidebar.updateProjectTags(projectId, [...next])
    } catch (error) {
      setTags(tags)
      toastFailure('Failed to save the tags', error)
    }
  }

  function addTag(tag: string): void {
    setText('')
    if (tag === '' || tags.includes(tag)) return
    if (!allTags.includes(tag)) setAllTags([...allTags, tag])
    void change([...tags, tag], () => rpc.projects.addProjectTag(projectId, tag))
  }

  function take(next: string[]): void {
    const added = next.find(tag => !tags.includes(tag))
    const removed = tags.find(tag => !next.includes(tag))
    if (added !== undefined) addTag(added)
    else if (removed !== undefined) void change(next, () => rpc.projects.removeProjectTag(projectId, removed))
  }

  /** Enter adds the typed text, unless the arrow keys have moved to a suggestion. */
  function addTyped(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing || highlighted.current !== undefined) return
    event.preventDefault()
    addTag(typed)
  }

  return (
    <Combobox
      multiple
      items={items}
      filteredItems={items}
      value={[...tags]}
      onValueChange={take}
      inputValue={text}
      onInputValueChange={setText}
      onItemHighlighted={tag => void (highlighted.current = tag)}
      disabled={disabled}
    >
      <ComboboxChips ref={anchor}>
        {tags.map(tag => (
          <ComboboxChip key={tag} style={tagChipColor(tag)} removeLabel={`Remove tag ${tag}`}>
            {tag}
          </ComboboxChip>
        ))}
        <ComboboxChipsInput placeholder={tags.length === 0 ? 'Add tags...' : undefined} onKeyDownCapture={addTyped} />
      </ComboboxChips>
      <ComboboxContent anchor={anchor}>
        <ComboboxEmpty>No tags yet</ComboboxEmpty>
        <ComboboxList>
          {(tag: string) => (
            <ComboboxItem key={tag} value={tag}>
              <Plus /> <span className="truncate">{isNew ? `Create "${tag}"` : tag}</span>
            </ComboboxItem>
          )}
        </ComboboxList>
      </ComboboxContent>
    </Combobox>
  )
}
