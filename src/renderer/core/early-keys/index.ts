export { EarlyKeys } from './early-keys.ts'
export { cleanText, readPastedText } from './pasted-text.ts'
export { addTyped, readTypedKey } from './typed-key.ts'
