import { z } from 'zod'

/** A text that people give to agents again and again. */
export const promptLibraryPromptSchema = z.object({
  id: z.string().min(1),
  title: z.string().min(1),
  prompt: z.string().min(1),
})
export type PromptLibraryPrompt = z.output<typeof promptLibraryPromptSchema>
