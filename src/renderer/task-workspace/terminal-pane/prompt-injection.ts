import { cleanText } from './clean-text.ts'

interface Prompt {
  providerId: string | null
  text: string
}

/** What puts a text into an agent's input, without sending it. */
export function buildPromptInjectionPayload({ providerId, text }: Prompt): string {
  const payload = cleanText(text).trim()
  // Claude takes a line feed for a new line of its input; others only within a paste.
  return payload.includes('\n') && providerId !== 'claude' ? `\u001B[200~${payload}\u001B[201~` : payload
}

export async function pastePromptInjection<T>({
  sendInput,
  ...prompt
}: Prompt & { sendInput: (payload: string) => Promise<T> }): Promise<T | undefined> {
  const payload = buildPromptInjectionPayload(prompt)
  return payload === '' ? undefined : await sendInput(payload)
}
