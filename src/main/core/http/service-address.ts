/** Where an outside service is reached: tests, and people behind a gateway of their own, name another address. */
export function serviceAddress(variable: `TOLVAN_${string}_URL`, standard: string): string {
  return (process.env[variable] || standard).replace(/\/+$/, '')
}
