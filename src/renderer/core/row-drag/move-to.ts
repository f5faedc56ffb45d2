/** Moves `id` to the position of `targetId`. */
export function moveTo(ids: string[], id: string, targetId: string): string[] {
  const target = ids.indexOf(targetId)
  if (target === -1 || !ids.includes(id)) return ids
  return ids.filter(each => each !== id).toSpliced(target, 0, id)
}
