import { mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const PICTURE = /^data:image\/(?<type>png|jpeg|gif|webp);base64,(?<data>.+)$/s

/** Saves a pasted picture to a temporary file, where programs of this machine can read it. */
export async function savePicture(dataUrl: string): Promise<string> {
  const { type, data } = PICTURE.exec(dataUrl)?.groups ?? {}
  if (!type || !data) throw new Error('Only PNG, JPEG, GIF and WebP pictures can be pasted.')
  const path = join(await mkdtemp(join(tmpdir(), 'tolvan-picture-')), `picture.${type}`)
  await writeFile(path, data, 'base64')
  return path
}
