import type { ChildProcessWithoutNullStreams } from 'node:child_process'

import { startGit } from './runner.ts'
import { TextTooLongError } from './text-too-long.ts'

/** Git answers in milliseconds. If it takes longer it hangs, perhaps on a network drive. */
const REQUEST_TIMEOUT_MS = 5000

/** Reads texts through one git process that stays open, since starting git takes longer than reading a text. */
export class CatFileBatch {
  readonly #folder: string | undefined
  #session: Session | undefined
  #last: Promise<unknown> = Promise.resolve()
  #disposed = false

  constructor(folder: string | undefined) {
    this.#folder = folder
  }

  /**
   * The text of a file named "revision:path", or null when there is none. The name must not contain a line break, which
   * would make it two requests. Requests run one after the other.
   */
  read(query: string, maxBytes = Infinity): Promise<string | null> {
    const answer = this.#last.then(() => this.#serve(query, maxBytes))
    this.#last = answer.catch(() => undefined)
    return answer
  }

  dispose(): void {
    this.#disposed = true
    this.#session?.end()
  }

  async #serve(query: string, maxBytes: number): Promise<string | null> {
    try {
      if (this.#disposed) throw new Error('CatFileBatch disposed')
      this.#session ??= new Session(this.#folder)
      return await this.#session.ask(query, maxBytes)
    } catch (error) {
      // Further output of this process could be mistaken for the next answer.
      this.#session?.end()
      this.#session = undefined
      throw this.#disposed ? new Error('CatFileBatch disposed') : error
    }
  }
}

class Session {
  readonly #child: ChildProcessWithoutNullStreams
  readonly #output: AsyncIterator<Buffer>
  #unread: Buffer = Buffer.alloc(0)

  constructor(folder: string | undefined) {
    this.#child = startGit(folder, ['cat-file', '--batch'])
    // Both errors also end the output, which is noticed there.
    this.#child.on('error', () => undefined)
    this.#child.stdin.on('error', () => undefined)
    this.#child.stderr.resume()
    this.#output = this.#child.stdout[Symbol.asyncIterator]()
  }

  async ask(query: string, maxBytes: number): Promise<string | null> {
    this.#child.stdin.write(`${query}\n`)
    const timer = setTimeout(() => this.end(), REQUEST_TIMEOUT_MS)
    const header = await this.#readLine().finally(() => clearTimeout(timer))
    if (/(missing|ambiguous|submodule)$/.test(header)) return null
    const [, type, size] = /^\S+ (\w+) (\d+)$/.exec(header) ?? []
    if (size === undefined) throw new Error(`Unexpected cat-file header: ${header}`)
    if (Number(size) > maxBytes) throw new TextTooLongError(Number(size))
    const content = await this.#readBytes(Number(size) + 1)
    return type === 'blob' ? content.toString('utf8', 0, Number(size)) : null
  }

  end(): void {
    // Ends the waiting request at once, even if git hangs so badly that it can't be killed.
    this.#child.stdout.destroy()
    this.#child.kill('SIGKILL')
  }

  async #readLine(): Promise<string> {
    let end = this.#unread.indexOf('\n')
    while (end < 0) {
      this.#unread = Buffer.concat([this.#unread, await this.#receive()])
      end = this.#unread.indexOf('\n')
    }
    return this.#take(end + 1).toString('utf8', 0, end)
  }

  async #readBytes(count: number): Promise<Buffer> {
    const blocks = [this.#unread]
    let length = this.#unread.length
    while (length < count) {
      const block = await this.#receive()
      blocks.push(block)
      length += block.length
    }
    this.#unread = Buffer.concat(blocks)
    return this.#take(count)
  }

  #take(count: number): Buffer {
    const taken = this.#unread.subarray(0, count)
    this.#unread = this.#unread.subarray(count)
    return taken
  }

  async #receive(): Promise<Buffer> {
    const { done, value } = await this.#output.next()
    if (done) throw new Error('git cat-file has ended')
    return value
  }
}
