import { ChevronDown, ChevronUp, Search, X } from 'lucide-react'

import { cn, IconButton, InputGroup, InputGroupAddon, InputGroupInput } from '../../core/ui/index.ts'
import type { useTerminalSearch } from './use-terminal-search.ts'

/** The search bar of a terminal. It covers the first rows, or the last ones if it would hide the match. */
export function TerminalSearchOverlay(props: ReturnType<typeof useTerminalSearch>) {
  const { isOpen, query, status, inputRef, onQueryChange, onStep, onClose } = props
  if (!isOpen) return null
  const isEmpty = status.total === 0
  return (
    <InputGroup
      role="search"
      className={cn(
        'absolute inset-x-2 z-1 w-auto bg-background-2 shadow-popup',
        status.isAtTop ? 'bottom-2' : 'top-2',
      )}
    >
      <InputGroupAddon>
        <Search aria-hidden />
      </InputGroupAddon>
      <InputGroupInput
        ref={inputRef}
        autoFocus
        aria-label="Find in terminal"
        placeholder="Find in terminal..."
        value={query}
        onChange={event => onQueryChange(event.target.value)}
        onKeyDown={event => {
          if (event.key === 'Enter') {
            event.preventDefault()
            onStep(event.shiftKey ? 'prev' : 'next')
          } else if (event.key === 'Escape') {
            event.preventDefault()
            event.stopPropagation()
            onClose()
          }
        }}
      />
      <InputGroupAddon align="inline-end">
        <span role="status" className="px-1 tabular-nums">
          {status.currentIndex}/{status.total}
        </span>
        <IconButton label="Previous terminal match" size="icon-xs" disabled={isEmpty} onClick={() => onStep('prev')}>
          <ChevronUp />
        </IconButton>
        <IconButton label="Next terminal match" size="icon-xs" disabled={isEmpty} onClick={() => onStep('next')}>
          <ChevronDown />
        </IconButton>
        <IconButton label="Close terminal search" size="icon-xs" onClick={onClose}>
          <X />
        </IconButton>
      </InputGroupAddon>
    </InputGroup>
  )
}
