import { defaultSchema } from 'rehype-sanitize'

/** What a document may hold, whoever wrote it. */
export const sanitizeSchema: typeof defaultSchema = {
  ...defaultSchema,
  protocols: { ...defaultSchema.protocols, src: [...(defaultSchema.protocols?.src ?? []), 'data'] },
}
