import type { IParser } from '@xterm/xterm'

/** What a program asks its terminal, and the focus mode, which the terminal answers with its state. */
const CSI = [
  { final: 'c' },
  { prefix: '>', final: 'c' },
  { final: 'n' },
  { prefix: '?', final: 'n' },
  { final: 't' },
  { prefix: '?', final: 'h' },
]
/** Colours. */
const OSC = [4, 10, 11, 12]
const DCS = [{ intermediates: '$', final: 'q' }]

/**
 * Tells the emulator's answers to programs from what the person types: both come by the same event, but an answer in
 * the same turn as its question, and a key never.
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
