export {
  askForFocus,
  FIELD,
  getTaker,
  handOn,
  isAskedFor,
  isInPage,
  isPlaceAwaited,
  isWaiting,
  keepKey,
  keepPaste,
  keepShortcut,
  offerAgain,
  stopAsking,
  takeFocus,
  useAskedFocus,
} from './asked-focus.ts'
export { getHolder, keepFocus, notePress } from './keep-focus.ts'
export { AGENT, EMBEDDED, isReachable, reachableIn, releaseFocus, rememberPlace, TYPED_IN } from './place.ts'
export { TEXT_FIELD, typeText } from './type-text.ts'
export { useKeyboardReport } from './use-keyboard-report.ts'
