import type { AutomationRow } from './rows.ts'

/** What was posted to a webhook. */
export interface WebhookPayload {
  /** Any JSON value, or null. */
  body: unknown
  headers: Record<string, string>
}

/** Whoever knows a webhook's address can post millions of nested values, which take seconds to lay out. */
const MOST_INDENTED = 100_000
const LONGEST = 1_000_000

export function buildPrompt(automation: AutomationRow, payload?: WebhookPayload): string {
  const { prompt, include_payload_body: withBody, include_payload_headers: withHeaders } = automation
  if (!payload) return prompt
  const { body, headers } = payload
  const lines = [prompt, '', '---', 'Webhook payload recebido:']
  if (withBody !== false && body !== null && body !== undefined) lines.push(...block('Body:', body))
  if (withHeaders && Object.keys(headers).length > 0) lines.push(...block('Headers:', headers))
  return lines.join('\n')
}

function block(title: string, value: unknown): string[] {
  const text = JSON.stringify(value)
  const shown = canIndent(text) ? JSON.stringify(value, null, 2) : text.slice(0, LONGEST)
  const lines = [title, '```json', shown, '```']
  if (text.length > LONGEST) lines.push(`(Only the first ${LONGEST} of ${text.length} characters are shown.)`)
  return lines
}

/** Whether the text is short, also when each value has a line of its own with two spaces for each level above it. */
function canIndent(json: string): boolean {
  if (json.length > MOST_INDENTED) return false
  let level = 0
  let spaces = 0
  for (const mark of json.replaceAll(/"(?:[^"\\]|\\.)*"/g, '')) {
    if (mark === '[' || mark === '{') level++
    else if (mark === ']' || mark === '}') level--
    else if (mark !== ',') continue
    spaces += 2 * level
  }
  return spaces <= LONGEST
}
