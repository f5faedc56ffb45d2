import type { TypedTexts } from './index.ts'

/** For tests in which the person types in no file. */
export const NOTHING_TYPED: TypedTexts = {
  isIn: () => false,
  unsavedPaths: [],
  savedSince: () => [],
  saveFiles: async () => true,
}
