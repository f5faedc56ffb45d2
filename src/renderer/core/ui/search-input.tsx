import { useHotkey } from '@tanstack/react-hotkeys'
import { Search } from 'lucide-react'
import { useRef } from 'react'

import { cn } from './cn.ts'
import { isInReach } from './in-reach.ts'
import { Input, type InputProps } from './input.tsx'

/** A search field that Ctrl+F (⌘F) focuses from anywhere in the window. */
export function SearchInput({ className, ...props }: Omit<InputProps, 'ref'>) {
  const input = useRef<HTMLInputElement>(null)
  useHotkey('Mod+F', () => {
    if (input.current && isInReach(input.current)) input.current.focus()
  })
  return (
    <div data-slot="search-input" className="relative w-full min-w-0">
      <Search className="pointer-events-none absolute top-1/2 left-2.5 size-3.5 -translate-y-1/2 text-foreground-passive" />
      <Input className={cn('pl-8', className)} {...props} ref={input} />
    </div>
  )
}
