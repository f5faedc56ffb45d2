import { useEffect, useImperativeHandle, useRef, useState } from 'react'

import { useAriaShortcut, useShortcut } from '../shortcuts/index.ts'
import { Button, type ButtonProps } from './button.tsx'
import { isInReach } from './in-reach.ts'
import { ShortcutHint } from './kbd.tsx'
import { Spinner } from './spinner.tsx'

interface ConfirmButtonProps extends ButtonProps {
  /** Whether the button is disabled only until something has loaded. The shortcut then clicks it afterwards. */
  isLoading?: boolean
}

/** The main button of a dialog or form. The confirm shortcut clicks it from anywhere, even from a text field. */
export function ConfirmButton({ ref, isLoading = false, onClick, children, ...props }: ConfirmButtonProps) {
  const button = useRef<HTMLButtonElement>(null)
  useImperativeHandle(ref, () => button.current as HTMLButtonElement)
  const [isAwaited, setAwaited] = useState(false)
  useShortcut(
    'confirm',
    ({ repeat }) => {
      // A key that is held down must not confirm the next dialog too.
      if (repeat || !button.current || !isInReach(button.current)) return
      if (props.disabled) setAwaited(true)
      else button.current.click()
    },
    { enabled: !props.disabled || isLoading },
  )
  // Something else is missing, which the person has to see first.
  if (isAwaited && !isLoading && props.disabled) setAwaited(false)
  const isDue = isAwaited && !props.disabled
  useEffect(() => {
    if (isDue) button.current?.click()
  }, [isDue])
  return (
    <Button
      ref={button}
      data-confirms=""
      aria-keyshortcuts={useAriaShortcut('confirm')}
      {...props}
      onClick={event => {
        setAwaited(false)
        onClick?.(event)
      }}
    >
      {isAwaited && <Spinner size="sm" />}
      {children}
      <ShortcutHint settingsKey="confirm" />
    </Button>
  )
}
