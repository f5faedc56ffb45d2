import { orMissing, readWhole } from '../../host/fs/index.ts'

/** Returns undefined for a missing file. Throws for bytes that are not UTF-8, since writing them back damages them. */
export async function readText(path: string): Promise<string | undefined> {
  const bytes = await orMissing(readWhole(path))
  return bytes && new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
}
