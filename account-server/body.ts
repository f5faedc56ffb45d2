import type { IncomingMessage } from 'node:http'

import { Refusal } from './refusal.ts'

const MAX_BYTES = 5_000_000

/** Requests without a key should get a small `maxBytes`, since everybody on this machine can send them. */
export async function readBody(request: IncomingMessage, maxBytes = MAX_BYTES): Promise<string> {
  const parts: Buffer[] = []
  let size = 0
  for await (const part of request as AsyncIterable<Buffer>) {
    size += part.length
    if (size > maxBytes) throw new Refusal(413, 'too_large', `This request may have ${maxBytes} bytes at most`)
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
