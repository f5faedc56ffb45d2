/** The address of an outside service. Tests, and people with a gateway of their own, set another one in `variable`. */
export function serviceAddress(variable: `TOLVAN_${string}_URL`, standard: string): string {
  return (process.env[variable] || standard).replace(/\/+$/, '')
}
