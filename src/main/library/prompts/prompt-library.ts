import { promptLibraryPromptSchema, type PromptLibraryPrompt } from '#shared/prompts.ts'
import { DEFAULT_REVIEW_PROMPT } from '#shared/settings.ts'

import { transaction } from '../../core/db/index.ts'
import { KV } from '../../core/kv/index.ts'
import { appSettingsService, validate } from '../../core/settings/index.ts'

const library = new KV<{ prompts: PromptLibraryPrompt[]; seedVersion: number }>('prompt-library', { isImported: true })

/** Increase it when prompts are added to the default ones. */
const SEED_VERSION = 1

/** Returns the prompts in the person's order. */
export function getPrompts(): PromptLibraryPrompt[] {
  if ((library.get('seedVersion') ?? 0) >= SEED_VERSION) return readPrompts()
  return transaction(() => {
    const own = readPrompts()
    const prompts = [...defaultPrompts().filter(({ id }) => !own.some(prompt => prompt.id === id)), ...own]
    library.setOrThrow('prompts', prompts)
    library.setOrThrow('seedVersion', SEED_VERSION)
    return prompts
  })
}

/** Replaces the whole list. */
export function updatePrompts(prompts: PromptLibraryPrompt[]): void {
  library.setOrThrow('prompts', validate(promptLibraryPromptSchema.array(), prompts, 'The prompt library'))
}

/** Skips invalid prompts, so that they do not hide the others. */
function readPrompts(): PromptLibraryPrompt[] {
  const stored: unknown = library.get('prompts')
  return Array.isArray(stored) ? stored.flatMap(item => promptLibraryPromptSchema.safeParse(item).data ?? []) : []
}

function defaultPrompts(): PromptLibraryPrompt[] {
  // The review prompt was a setting before there was a library.
  const reviewPrompt: unknown = appSettingsService.get('reviewPrompt')
  const prompt = typeof reviewPrompt === 'string' && reviewPrompt ? reviewPrompt : DEFAULT_REVIEW_PROMPT
  return [{ id: 'review-prompt', title: 'Review prompt', prompt }]
}
