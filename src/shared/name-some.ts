/** Names the first of these in a sentence, such as "a.txt, b.txt and 3 more". */
export function nameSome(names: readonly string[], max = 3): string {
  const named = names.slice(0, names.length === max + 1 ? max + 1 : max)
  const more = names.length - named.length
  const parts = more > 0 ? [...named, `${more.toLocaleString('en')} more`] : named
  return parts.length < 2 ? parts.join('') : `${parts.slice(0, -1).join(', ')} and ${parts.at(-1)}`
}
