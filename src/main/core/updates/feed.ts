import { createHash, createPublicKey, verify } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'

import { z } from 'zod'

import type { UpdateInfo } from '#shared/updates.ts'
import { compareVersions } from '#shared/versions.ts'

import { httpRequest, StatusError } from '../http/index.ts'

const archiveSchema = z.object({
  /** Absolute, or relative to the feed. */
  url: z.string(),
  size: z.number().int().positive(),
  /** In hexadecimal digits. */
  sha512: z.string(),
  /** The Ed25519 signature of `signedText`, in base64. */
  signature: z.string(),
})
/** The packaged program for one system. */
export type Archive = z.infer<typeof archiveSchema>

const feedSchema = z.object({
  version: z.string(),
  releaseNotes: z.union([z.string(), z.array(z.object({ note: z.string().nullish() }))]).optional(),
  /** By system, such as "linux-x64". */
  systems: z.record(z.string(), archiveSchema),
})
/** The file in which the maker announces the newest version. */
export type Feed = z.infer<typeof feedSchema>

export const SYSTEM = `${process.platform}-${process.arch}`

/** Everything that decides which program is installed, so that none of it can be exchanged. */
export function signedText(system: string, version: string, { url, size, sha512 }: Omit<Archive, 'signature'>): Buffer {
  return Buffer.from(JSON.stringify([system, version, url, size, sha512]))
}

export interface Offer {
  info: UpdateInfo
  /** With an absolute address. */
  archive: Archive
}

/** Reads the feed, and returns what it offers to this system if that is newer than the current version. */
export async function readFeed(feed: { url: string; key: string }, currentVersion: string): Promise<Offer | undefined> {
  const response = await httpRequest(feed.url, { headers: { 'Cache-Control': 'no-cache' } })
  if (!response.ok) throw new StatusError(response)
  const parsed = feedSchema.safeParse(await response.json().catch(() => undefined))
  if (!parsed.success) throw new Error('The list of updates cannot be read')
  const { version, releaseNotes, systems } = parsed.data
  const archive = systems[SYSTEM]
  const isRelease = /^\d+\.\d+\.\d+$/.test(version)
  if (!archive || !isRelease || !(compareVersions(version, currentVersion) > 0)) return undefined

  const key = createPublicKey({ key: Buffer.from(feed.key, 'base64'), format: 'der', type: 'spki' })
  if (!verify(null, signedText(SYSTEM, version, archive), key, Buffer.from(archive.signature, 'base64'))) {
    throw new Error(`Version ${version} is not signed by the maker of this program`)
  }
  return { info: { version, releaseNotes }, archive: { ...archive, url: new URL(archive.url, feed.url).href } }
}

export async function sha512OfFile(path: string): Promise<string> {
  const hash = createHash('sha512')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}
