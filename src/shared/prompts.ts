import { z } from 'zod'

/** A text that people send to agents repeatedly. */
export const promptLibraryPromptSchema = z.object({
  id: z.string().min(1),
  title: z.string().min(1),
  prompt: z.string().min(1),
})
export type PromptLibraryPrompt = z.output<typeof promptLibraryPromptSchema>
