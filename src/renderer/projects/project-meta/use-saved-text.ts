import { useEffect, useRef, useState } from 'react'

/**
 * The text of a field that is saved when it is left, and only if it changed. `save` returns whether it was. Where
 * `normalize` returns undefined, the text can't be stored, and the field shows the stored one again.
 */
export function useSavedText(
  initial: string,
  normalize: (text: string) => string | undefined,
  save: (text: string) => Promise<boolean>,
) {
  const [text, setText] = useState(initial)
  const stored = useRef(initial)

  async function leave(): Promise<void> {
    const next = normalize(text)
    setText(next ?? stored.current)
    if (next === undefined || next === stored.current) return
    const before = stored.current
    stored.current = next
    const isSaved = await save(next)
    // Left again, it is tried again.
    if (!isSaved && stored.current === next) stored.current = before
  }

  // A screen that is closed by a shortcut takes its fields along without their being left.
  const latest = useRef(leave)
  useEffect(() => {
    latest.current = leave
  })
  useEffect(() => () => void latest.current(), [])

  return { value: text, onChange: setText, onBlur: () => void leave() }
}
