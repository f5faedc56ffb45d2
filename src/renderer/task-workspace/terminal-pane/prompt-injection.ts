import { getProvider } from '#shared/agent-catalog/index.ts'

import { cleanText } from './clean-text.ts'

interface Prompt {
  providerId: string | null
  text: string
}

/** Returns the characters that add a text to an agent's input without sending it. */
export function buildPromptInjectionPayload({ providerId, text }: Prompt): string {
  const payload = cleanText(text).trim()
  const keepsLineFeeds = providerId !== null && getProvider(providerId)?.keepsLineFeeds
  return payload.includes('\n') && !keepsLineFeeds ? `\u001B[200~${payload}\u001B[201~` : payload
}

export async function pastePromptInjection<T>({
  sendInput,
  ...prompt
}: Prompt & { sendInput: (payload: string) => Promise<T> }): Promise<T | undefined> {
  const payload = buildPromptInjectionPayload(prompt)
  return payload === '' ? undefined : await sendInput(payload)
}
