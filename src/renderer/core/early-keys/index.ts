export { EarlyKeys } from './early-keys.ts'
export { addTyped, readTypedKey } from './typed-key.ts'
