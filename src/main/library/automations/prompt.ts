import type { AutomationRow } from './rows.ts'

/** What was posted to a webhook. */
export interface WebhookPayload {
  /** Any JSON value, or null. */
  body: unknown
  headers: Record<string, string>
}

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
  return [title, '```json', JSON.stringify(value, null, 2), '```']
}
