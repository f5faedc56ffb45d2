import { getProvider } from '#shared/agent-catalog/index.ts'

import { cleanText } from '../../core/early-keys/index.ts'

interface Prompt {
  providerId: string | null
  text: string
}

/** Returns the characters that add a clean text to an agent's input without sending it. */
export function withLineFeeds({ providerId, text }: Prompt): string {
  const keepsLineFeeds = providerId !== null && getProvider(providerId)?.keepsLineFeeds
  return text.includes('\n') && !keepsLineFeeds ? `\u001B[200~${text}\u001B[201~` : text
}

export function buildPromptInjectionPayload({ providerId, text }: Prompt): string {
  return withLineFeeds({ providerId, text: cleanText(text).trim() })
}

export async function pastePromptInjection<T>({
  sendInput,
  ...prompt
}: Prompt & { sendInput: (payload: string) => Promise<T> }): Promise<T | undefined> {
  const payload = buildPromptInjectionPayload(prompt)
  return payload === '' ? undefined : await sendInput(payload)
}
