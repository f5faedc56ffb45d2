import { isDeepStrictEqual } from 'node:util'

export type JsonObject = Record<string, unknown>

export function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Date)
}

/** Whether the object has the key. An undefined value counts as a missing one, as no file can contain it. */
export function has(object: JsonObject, key: string): boolean {
  return Object.hasOwn(object, key) && object[key] !== undefined
}

/** Much faster than `isDeepStrictEqual` for long files. An undefined member counts as a missing one. */
export function isSameValue(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (Array.isArray(a) && Array.isArray(b))
    return a.length === b.length && a.every((item, i) => isSameValue(item, b[i]))
  if (!isJsonObject(a) || !isJsonObject(b)) return isDeepStrictEqual(a, b)
  return (
    Object.keys(a).every(key => isSameValue(a[key], Object.hasOwn(b, key) ? b[key] : undefined)) &&
    Object.keys(b).every(key => Object.hasOwn(a, key) || b[key] === undefined)
  )
}
