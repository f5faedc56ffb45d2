/**
 * Returns a negative number when `a` is older than `b`. For versions that are not numbers it returns NaN, so that
 * neither counts as older.
 */
export function compareVersions(a: string, b: string): number {
  const [left, right] = [partsOf(a), partsOf(b)]
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const difference = (left[i] ?? 0) - (right[i] ?? 0)
    if (difference !== 0) return difference
  }
  return 0
}

function partsOf(version: string): number[] {
  return version.replace(/^v/, '').split('.').map(Number)
}
