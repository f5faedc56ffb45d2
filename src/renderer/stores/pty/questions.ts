import type { IParser } from '@xterm/xterm'

/**
 * Sequences by which a program queries its terminal. Includes the focus mode, which the terminal answers with its
 * current focus.
 */
const CSI = [
  { final: 'c' },
  { prefix: '>', final: 'c' },
  { final: 'n' },
  { prefix: '?', final: 'n' },
  { final: 't' },
  { prefix: '?', final: 'h' },
]
/** Queries for colours. */
const OSC = [4, 10, 11, 12]
const DCS = [{ intermediates: '$', final: 'q' }]

/**
 * Separates the emulator's answers to programs from what the person types. Both arrive through the same event, but only
 * an answer comes in the same turn as its question.
 */
export function watchQuestions(parser: IParser): { readonly isAnswering: boolean } {
  const state = { isAnswering: false }
  const note = () => {
    state.isAnswering = true
    queueMicrotask(() => {
      state.isAnswering = false
    })
    return false
  }
  for (const id of CSI) parser.registerCsiHandler(id, note)
  for (const id of OSC) parser.registerOscHandler(id, note)
  for (const id of DCS) parser.registerDcsHandler(id, note)
  return state
}
