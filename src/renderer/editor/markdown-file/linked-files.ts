/** Resolves a link in a file to a path in the same workspace. Returns undefined when the link leads outside. */
export function linkedPath(filePath: string, link: string): string | undefined {
  const names = link.startsWith('/') ? [] : filePath.split('/').slice(0, -1)
  for (const name of link.replace(/[?#].*$/s, '').split('/')) {
    if (name === '' || name === '.') continue
    if (name !== '..') names.push(name)
    else if (names.pop() === undefined) return undefined
  }
  return names.join('/') || undefined
}

/** Returns the path as it is written, and then with its percent-encoding decoded. */
export function spellingsOf(link: string): string[] {
  try {
    return [...new Set([link, decodeURIComponent(link)])]
  } catch {
    return [link]
  }
}
