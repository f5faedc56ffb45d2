import { ExecError } from '../../host/exec/index.ts'

/** What a failed command said: git's own words where it had any. */
export function failureText(error: unknown): string {
  const said = error instanceof ExecError ? error.stderr.trim() : ''
  return said || (error instanceof Error ? error.message : String(error))
}

export function includesAny(text: string, parts: readonly string[]): boolean {
  return parts.some(part => text.includes(part))
}
