import { useImperativeHandle, useRef } from 'react'

import { useAriaShortcut, useShortcut } from '../shortcuts/index.ts'
import { Button, type ButtonProps } from './button.tsx'
import { isInReach } from './in-reach.ts'
import { ShortcutHint } from './kbd.tsx'

/** The main button of a dialog or form. The confirm shortcut clicks it from anywhere, even from a text field. */
export function ConfirmButton({ ref, children, ...props }: ButtonProps) {
  const button = useRef<HTMLButtonElement>(null)
  useImperativeHandle(ref, () => button.current as HTMLButtonElement)
  useShortcut(
    'confirm',
    ({ repeat }) => {
      // A key that is held down must not confirm the next dialog too.
      if (!repeat && button.current && isInReach(button.current)) button.current.click()
    },
    { enabled: !props.disabled },
  )
  return (
    <Button ref={button} aria-keyshortcuts={useAriaShortcut('confirm')} {...props}>
      {children}
      <ShortcutHint settingsKey="confirm" />
    </Button>
  )
}
