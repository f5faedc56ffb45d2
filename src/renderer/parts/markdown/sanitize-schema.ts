import { defaultSchema } from 'rehype-sanitize'

/** The elements and attributes that are allowed in documents, which may come from strangers. */
export const sanitizeSchema: typeof defaultSchema = {
  ...defaultSchema,
  protocols: { ...defaultSchema.protocols, src: [...(defaultSchema.protocols?.src ?? []), 'data'] },
}
