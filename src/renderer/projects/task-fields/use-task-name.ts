import { useState } from 'react'

import { liveTransformTaskName } from './task-names.ts'

export interface TaskNameState {
  taskName: string
  handleTaskNameChange: (raw: string) => void
  /** True if characters were typed that a name can't contain. */
  showSlugHint: boolean
  /** True while a suggested name is loading and the person has not typed one. */
  isPending: boolean
  /** Whether the person has changed the name. */
  isTyped: boolean
}

interface TaskNameOptions {
  generatedName?: string
  isPending?: boolean
  /** What the name is generated for. If this changes, the new suggestion also replaces a typed name. */
  source?: string
  /** If this changes, the field is reset. */
  resetKey?: string
}

/** A name that is suggested and can be changed. A typed name stays when a suggestion arrives late. */
export function useTaskName({ generatedName, isPending = false, source, resetKey }: TaskNameOptions): TaskNameState {
  const begin = () => ({
    text: generatedName ?? '',
    isTyped: false,
    showSlugHint: false,
    generatedName,
    source,
    resetKey,
  })
  const [state, setState] = useState(begin)

  let next = state
  if (state.resetKey !== resetKey) {
    next = begin()
  } else if (state.source !== source || state.generatedName !== generatedName) {
    const isTyped = state.isTyped && state.source === source
    const isNews = generatedName !== undefined && generatedName !== state.generatedName && !isTyped
    next = { ...state, isTyped, generatedName, source, ...(isNews && { text: generatedName, showSlugHint: false }) }
  }
  if (next !== state) setState(next)

  return {
    taskName: next.text,
    handleTaskNameChange: raw =>
      setState({
        ...next,
        text: liveTransformTaskName(raw),
        isTyped: true,
        showSlugHint: /[^a-z0-9\s-]/i.test(raw),
      }),
    showSlugHint: next.showSlugHint,
    isPending: isPending && !next.isTyped,
    isTyped: next.isTyped,
  }
}
