/** Where a link in a file leads, relative to the same top folder. Undefined for what leads out of that. */
export function linkedPath(filePath: string, link: string): string | undefined {
  const names = link.startsWith('/') ? [] : filePath.split('/').slice(0, -1)
  for (const name of link.replace(/[?#].*$/s, '').split('/')) {
    if (name === '' || name === '.') continue
    if (name !== '..') names.push(name)
    else if (names.pop() === undefined) return undefined
  }
  return names.join('/') || undefined
}

/** As it is written, and then without the escapes that stand for blanks and umlauts. */
export function spellingsOf(link: string): string[] {
  try {
    return [...new Set([link, decodeURIComponent(link)])]
  } catch {
    return [link]
  }
}
