/** `folder` is null for the top folder. */
export function pathIn(folder: string | null, name: string): string {
  return folder === null ? name : `${folder}/${name}`
}

/** Generates names for a copy, in the order in which to try them: "a-copy.txt", "a-copy-2.txt" and so on. */
export function* copyNames(name: string): Generator<string> {
  const dot = name.lastIndexOf('.')
  const end = dot > 0 ? dot : name.length
  for (let n = 1; ; n++) yield `${name.slice(0, end)}-copy${n > 1 ? `-${n}` : ''}${name.slice(end)}`
}
