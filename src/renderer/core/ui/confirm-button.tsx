import { useImperativeHandle, useRef } from 'react'

import { useShortcut } from '../shortcuts/index.ts'
import { Button, type ButtonProps } from './button.tsx'
import { isCovered } from './covered.ts'
import { ShortcutHint } from './kbd.tsx'

/** The button that finishes a dialog or form. The confirm shortcut presses it from anywhere, also out of a text field. */
export function ConfirmButton({ ref, children, ...props }: ButtonProps) {
  const button = useRef<HTMLButtonElement>(null)
  useImperativeHandle(ref, () => button.current as HTMLButtonElement)
  useShortcut(
    'confirm',
    () => {
      if (button.current && !isCovered(button.current)) button.current.click()
    },
    { enabled: !props.disabled },
  )
  return (
    <Button ref={button} {...props}>
      {children}
      <ShortcutHint settingsKey="confirm" />
    </Button>
  )
}
