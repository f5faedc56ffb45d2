/** Notes on this computer which accounts have finished their first start. The accounts note it too. */
const KEY = 'tolvan:has-seen-onboarding:v1'

const keyOf = (userId: string) => `${KEY}:${userId}`

export const seenOnboarding = {
  has(userId: string): boolean {
    // Older versions did not note whose first start it was.
    if (localStorage.getItem(KEY) === 'true') {
      localStorage.removeItem(KEY)
      seenOnboarding.add(userId)
    }
    return localStorage.getItem(keyOf(userId)) === 'true'
  },
  add: (userId: string): void => localStorage.setItem(keyOf(userId), 'true'),
  forget: (userId: string): void => localStorage.removeItem(keyOf(userId)),
}
