/**
 * Returns the key that counts for a shortcut, in lower case. Where the keyboard types another script, such as Greek or
 * Hebrew, that is the Latin letter on the key, as for the browser's own shortcuts. `code` does not tell it, because the
 * keys have other places on a French keyboard. It must not use anything outside of itself, because it also runs in
 * embedded pages.
 */
export function readShortcutKey({ key, keyCode }: { key: string; keyCode: number }): string {
  const isLetter = keyCode >= 65 && keyCode <= 90
  return (isLetter ? String.fromCharCode(keyCode) : key).toLowerCase()
}
