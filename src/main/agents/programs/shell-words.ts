const SHELL_SYNTAX_ERROR = 'Custom CLI commands support executable command prefixes only. '
const SHELL_BUILTINS = new Set(['.', 'source', 'eval', 'exec', 'cd', 'alias', 'export'])
export const ENV_NAME_PATTERN = /^[A-Za-z_][A-Za-z0-9_]*$/

type ParsedWords = { ok: true; words: string[] } | { ok: false; reason: string }

/**
 * Splits a text into words as a shell does, with quotes and backslashes, but expands nothing. On Windows, backslashes are
 * parts of paths.
 */
export function parseShellWords(input: string, { rejectShellSyntax = false, isWindows = false } = {}): ParsedWords {
  const words: string[] = []
  let word = ''
  let quote = ''
  let escaped = false
  for (const char of input) {
    if (escaped) {
      word += char
      escaped = false
    } else if (char === '\\' && quote !== "'" && !isWindows) {
      escaped = true
    } else if (char === quote) {
      quote = ''
    } else if (quote === '' && (char === "'" || char === '"')) {
      quote = char
    } else if (quote === '' && rejectShellSyntax && '$`|&;<>'.includes(char)) {
      return { ok: false, reason: SHELL_SYNTAX_ERROR }
    } else if (quote === '' && /\s/.test(char)) {
      if (word) words.push(word)
      word = ''
    } else {
      word += char
    }
  }
  if (escaped) word += '\\'
  if (quote) return { ok: false, reason: 'Unclosed quote.' }
  if (word) words.push(word)
  return { ok: true, words }
}

/** The program and fixed arguments of an agent's command. Throws for shell syntax such as variables and pipes. */
export function parseCliPrefix(
  value: string | undefined,
  providerId: string,
  isWindows = false,
): [string, ...string[]] {
  const parsed = parseShellWords(value?.trim() ?? '', { rejectShellSyntax: true, isWindows })
  if (!parsed.ok) throw new Error(parsed.reason)
  const [program, ...args] = parsed.words
  if (program === undefined) throw new Error(`Missing CLI command for provider: ${providerId}`)
  const isAssignment = program.includes('=') && ENV_NAME_PATTERN.test(program.slice(0, program.indexOf('=')))
  if (isAssignment || SHELL_BUILTINS.has(program)) throw new Error(SHELL_SYNTAX_ERROR)
  return [program, ...args]
}

export function parseArgField(value: string | undefined, isWindows = false): string[] {
  const parsed = parseShellWords(value ?? '', { isWindows })
  if (!parsed.ok) throw new Error(parsed.reason)
  return parsed.words
}
