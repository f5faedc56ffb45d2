export { inTurn } from './in-turn.ts'
export { isTracked } from './is-tracked.ts'
export { isJsonObject, updateJson } from './json-text.ts'
export { replaceFile } from './replace-file.ts'
