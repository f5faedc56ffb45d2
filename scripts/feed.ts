import { createPublicKey, sign } from 'node:crypto'
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

import { sha512OfFile, signedText, SYSTEM, type Feed } from '../src/main/core/updates/feed.ts'
import { UPDATE_CHANNEL } from '../src/shared/product.ts'

/** The public part of a private key, as `TOLVAN_BUILD_UPDATE_KEY` has it. */
export function publicKeyOf(privateKey: string): string {
  return createPublicKey(privateKey).export({ type: 'spki', format: 'der' }).toString('base64')
}

interface Release {
  version: string
  releaseNotes?: string
  archive: string
  privateKey: string
}

/**
 * Adds an archive to the feed in its folder. Entries for other systems stay if they are of the same version. Returns the
 * path of the feed.
 */
export async function addToFeed({ version, releaseNotes, archive, privateKey }: Release): Promise<string> {
  const path = join(dirname(archive), `${UPDATE_CHANNEL}.json`)
  const old = existsSync(path) ? (JSON.parse(readFileSync(path, 'utf8')) as Feed) : undefined
  const entry = { url: basename(archive), size: statSync(archive).size, sha512: await sha512OfFile(archive) }
  const signature = sign(null, signedText(SYSTEM, version, entry), privateKey).toString('base64')
  const feed: Feed = {
    version,
    releaseNotes,
    systems: { ...(old?.version === version && old.systems), [SYSTEM]: { ...entry, signature } },
  }
  writeFileSync(path, `${JSON.stringify(feed, null, 2)}\n`)
  return path
}
