import type { IncomingMessage } from 'node:http'

import { Refusal } from './refusal.ts'

const MAX_BYTES = 5_000_000

export async function readBody(request: IncomingMessage): Promise<string> {
  const parts: Buffer[] = []
  let size = 0
  for await (const part of request as AsyncIterable<Buffer>) {
    size += part.length
    if (size > MAX_BYTES) throw new Refusal(413, 'too_large', `A request may have ${MAX_BYTES / 1e6} MB at most`)
    parts.push(part)
  }
  return Buffer.concat(parts).toString()
}

export async function readJson(request: IncomingMessage): Promise<unknown> {
  const text = await readBody(request)
  try {
    return JSON.parse(text)
  } catch {
    // The original message repeats a part of the text, which may be a token.
    throw new Refusal(400, 'bad_json', 'The request is not valid JSON')
  }
}
