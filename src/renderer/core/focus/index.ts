export { isFocusFree, keepFocus, releaseFocus } from './keep-focus.ts'
export { reachableIn, rememberPlace } from './place.ts'
export { useKeyboardReport } from './use-keyboard-report.ts'
