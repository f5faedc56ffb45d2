export type Severity = 'critical' | 'high' | 'medium' | 'low'

/** The first rule with a word that occurs in the message applies. */
type Rules<T> = [words: string[], result: T][]

function firstMatch<T>(message: string, rules: Rules<T>): T | undefined {
  return rules.find(([words]) => words.some(word => message.includes(word)))?.[1]
}

export function classOf(message: string): string {
  return (
    firstMatch(message, [
      [['fetch', 'network', 'API'], 'network_error'],
      [['render', 'component', 'React'], 'render_error'],
      [['TypeError', 'undefined', 'null'], 'type_error'],
      [['ReferenceError'], 'reference_error'],
      [['SyntaxError'], 'syntax_error'],
    ]) ?? 'unknown_error'
  )
}

export function severityOf(message: string, errorType: string | undefined): Severity {
  if (errorType === 'render_error') return 'critical'
  return (
    firstMatch<Severity>(message, [
      [['FATAL', 'CRASH', 'Maximum update depth exceeded'], 'critical'],
      [['Cannot read', 'Cannot access', 'is not defined', 'Network request failed'], 'high'],
      [['canceled', 'aborted', 'ResizeObserver'], 'low'],
    ]) ?? 'medium'
  )
}
