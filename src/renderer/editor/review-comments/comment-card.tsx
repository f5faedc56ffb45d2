/*
 * Draws a comment card in one of two forms inside a shared frame: finished text with buttons to
 * edit and delete it, or a field with buttons to cancel and submit. The field keeps no text of its
 * own. What is typed goes out through `onWrite` and has to come back as `text`, while submitting
 * hands over a trimmed copy. The field takes the focus when somebody asks for it under the name in
 * `place`, and not before it can be seen.
 */
import { Check, Pencil, Trash2, X } from 'lucide-react'
import { useEffect, useId, useRef, useState, type KeyboardEvent, type ReactNode, type RefObject } from 'react'

import { typeText, useAskedFocus } from '../../core/focus/index.ts'
import { IconButton, Textarea } from '../../core/ui/index.ts'

interface CardProps {
  title: string
  lineNumber: number
  actions: ReactNode
  children: ReactNode
}

/**
 * The height is fixed (`h-35`, 140 px), because the gap that `LineZone` keeps between the lines is
 * computed from it. Content that is longer has to scroll inside the card.
 */
function Card({ title, lineNumber, actions, children }: CardProps) {
  // Several cards can be open at once, so each needs its own id for the heading that names it.
  const name = useId()
  return (
    <section
      aria-labelledby={name}
      // Otherwise the surrounding editor would handle the keys.
      onKeyDown={event => event.stopPropagation()}
      className="flex h-35 flex-col rounded-panel border border-border-control bg-background-2 font-sans text-body text-foreground shadow-thumb focus-within:has-[textarea:focus]:border-accent"
    >
      <header className="flex h-8 shrink-0 items-center gap-1 pr-1 pl-3">
        <h3 id={name} className="font-medium">
          {title} <span className="text-small font-normal text-foreground-passive">(Line {lineNumber})</span>
        </h3>
        <span className="grow" />
        {actions}
      </header>
      {children}
    </section>
  )
}

interface CommentWidgetProps {
  lineNumber: number
  content: string
  onEdit: () => void
  onDelete: () => void
}

/** A finished comment that will be sent to the agent. */
export function CommentWidget({ lineNumber, content, onEdit, onDelete }: CommentWidgetProps) {
  const actions = (
    <>
      <IconButton size="icon-xs" label="Edit comment" onClick={onEdit}>
        <Pencil />
      </IconButton>
      <IconButton size="icon-xs" label="Delete comment" className="text-destructive" onClick={onDelete}>
        <Trash2 />
      </IconButton>
    </>
  )
  return (
    <Card title="Comment" lineNumber={lineNumber} actions={actions}>
      <p
        onDoubleClick={onEdit}
        className="min-h-0 flex-1 overflow-y-auto px-3 pb-2 wrap-anywhere whitespace-pre-wrap select-text"
      >
        {content}
      </p>
    </Card>
  )
}

interface CommentInputProps {
  lineNumber: number
  text: string
  /** Whether an existing comment is being changed. */
  isChange?: boolean
  /**
   * Gets the text exactly as it stands in the field, with spaces at its ends.
   */
  onWrite: (text: string) => void
  /**
   * Gets the trimmed text, which is never empty.
   */
  onSubmit: (text: string) => void
  onCancel: () => void
  /** The name of the field for whoever asks for the focus there. */
  place: `comment ${string}`
}

/** The text field for a comment on a line. */
export function CommentInput({ lineNumber, text, isChange, onWrite, onSubmit, onCancel, place }: CommentInputProps) {
  const field = useRef<HTMLTextAreaElement>(null)
  // The second argument stays undefined until the field is visible, as focusing a hidden element
  // would do nothing.
  useAskedFocus(
    place,
    useIsVisible(field) ? place : undefined,
    () => {
      // The ref is set by now, since `useIsVisible` turns true only after it has seen the element.
      // For a text of 12 characters, a change selects 0 to 12, so that typing replaces it, and a
      // new comment gets the cursor at 12.
      const area = field.current!
      area.focus({ preventScroll: true })
      // A comment that was begun before goes on at its end.
      area.setSelectionRange(isChange ? 0 : area.value.length, area.value.length)
    },
    typeText,
  )
  // "  fix  " is submitted as "fix". Blank text becomes '', which disables the button and also
  // stops the shortcut in `submit`.
  const note = text.trim()
  const submit = () => note !== '' && onSubmit(note)
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes a character, Enter and Escape belong to it and must neither
    // submit nor cancel.
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Escape') onCancel()
    // Enter alone still makes a new line. Escape ends here, too, as it is not Enter.
    if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return
    event.preventDefault()
    submit()
  }
  const actions = (
    <>
      <IconButton
        size="icon-xs"
        label={isChange ? 'Cancel edit comment' : 'Cancel comment'}
        hotkey="Escape"
        onClick={onCancel}
      >
        <X />
      </IconButton>
      <IconButton
        size="icon-xs"
        label={isChange ? 'Save comment' : 'Submit comment'}
        hotkey="Mod+Enter"
        className="text-status-completed"
        disabled={note === ''}
        onClick={submit}
      >
        <Check />
      </IconButton>
    </>
  )
  return (
    <Card title={isChange ? 'Edit comment' : 'Add comment'} lineNumber={lineNumber} actions={actions}>
      <Textarea
        ref={field}
        aria-label={isChange ? 'Edit comment' : 'Add comment'}
        placeholder={isChange ? 'Update the note...' : 'Add a note about this line...'}
        value={text}
        onChange={event => onWrite(event.target.value)}
        onKeyDown={onKeyDown}
        className="field-sizing-fixed min-h-0 flex-1 rounded-none border-0 bg-transparent py-0 focus-visible:inset-ring-transparent"
      />
    </Card>
  )
}

/** The editor shows elements between its lines only after some frames, and what is hidden can't have the focus. */
function useIsVisible(field: RefObject<HTMLTextAreaElement | null>): boolean {
  // Never goes back to false: once the field was seen, the search is over.
  const [isVisible, setVisible] = useState(false)
  useEffect(() => {
    // Looks once per frame until the field is visible. `checkVisibility` is told to count
    // `visibility: hidden` as hidden, too, which it does not do by default.
    const look = () => {
      if (field.current?.checkVisibility({ visibilityProperty: true })) setVisible(true)
      else frame = requestAnimationFrame(look)
    }
    let frame = requestAnimationFrame(look)
    // `frame` holds the latest request, because `look` replaces it whenever it asks for another
    // frame.
    return () => cancelAnimationFrame(frame)
  }, [field])
  return isVisible
}
