/** What git refuses anywhere in a branch's name. */
// oxlint-disable-next-line no-control-regex -- git refuses them too
const REFUSED = /[\s\u0000-\u001f\u007f~^:?*[\\]+|@(?=\{)/g

/**
 * Turns what the person typed into the start of a branch's name that git accepts, such as "feature/". Returns an empty
 * text if nothing usable is left.
 */
export function toBranchPrefix(typed: string): string {
  return typed
    .trim()
    .replace(REFUSED, '-')
    .replace(/\.{2,}/g, '.')
    .split('/')
    .map(part => part.replace(/^[-.]+|(\.|\.lock)+$/g, ''))
    .filter(part => part !== '')
    .map(part => `${part}/`)
    .join('')
}
