export { isFocusFree, keepFocus } from './keep-focus.ts'
export { rememberPlace } from './place.ts'
