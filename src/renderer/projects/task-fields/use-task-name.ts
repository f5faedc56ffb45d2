import { useState } from 'react'

import { liveTransformTaskName } from '../task-names/index.ts'

export interface TaskNameState {
  taskName: string
  handleTaskNameChange: (raw: string) => void
  /** Something was typed that no name can have. */
  showSlugHint: boolean
  /** A proposed name is still awaited, and none was typed meanwhile. */
  isPending: boolean
  /** The name is not the program's any more. */
  isTyped: boolean
}

interface TaskNameOptions {
  generatedName?: string
  isPending?: boolean
  /** What the name is generated for. Another one brings another name, also where one was typed. */
  source?: string
  /** Another one begins anew. */
  resetKey?: string
}

/** A name that is proposed and can be typed over. What is typed stays when the proposal comes late. */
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
