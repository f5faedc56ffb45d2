export { inTurn } from './in-turn.ts'
export { isJsonObject, updateJson } from './json-text.ts'
export { replaceFile } from './replace-file.ts'
