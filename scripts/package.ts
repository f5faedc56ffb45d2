// `npm run package`: makes the archive from which people install the program on this system, and announces it to
// installed programs.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'

import packageJson from '../package.json' with { type: 'json' }
import { addToFeed, publicKeyOf } from './feed.ts'
import { root } from './install.mjs'
import { packProgram } from './pack.ts'

const { version } = packageJson
const { TOLVAN_BUILD_UPDATE_URL: url, TOLVAN_BUILD_UPDATE_KEY: key } = process.env
const { TOLVAN_SIGNING_KEY_FILE: keyFile, TOLVAN_RELEASE_NOTES_FILE: notesFile } = process.env

function fail(message: string): never {
  console.error(message)
  process.exit(1)
}
const read = (file: string | undefined) => (file ? readFileSync(file, 'utf8') : undefined)

if (Boolean(url) !== Boolean(key)) fail('TOLVAN_BUILD_UPDATE_URL and TOLVAN_BUILD_UPDATE_KEY need each other.')
const privateKey = read(keyFile)
// Installed programs would refuse every update.
if (privateKey && key !== publicKeyOf(privateKey)) {
  fail(`TOLVAN_BUILD_UPDATE_KEY is not the public key of ${keyFile}, which is ${publicKeyOf(privateKey)}`)
}
const releaseNotes = read(notesFile)

const archive = await packProgram({
  version,
  updates: url && key ? { url, key } : undefined,
  folder: join(root, 'release'),
})
console.log(`Made ${archive}`)
if (privateKey) console.log(`Signed it in ${await addToFeed({ version, releaseNotes, archive, privateKey })}`)
