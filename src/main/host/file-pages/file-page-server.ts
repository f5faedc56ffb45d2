import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, join, relative, sep } from 'node:path'

import { isInsideGitFolder } from '#shared/git.ts'
import { MIME_TYPES } from '#shared/mime-types.ts'

import { isPathInsideRoot } from '../fs/index.ts'

/** Many more than a page needs. Each that a stranger opens takes one of the files that the program may have open. */
const MAX_CONNECTIONS = 100
/** A browser asks at once, and yet a busy machine can bring that here late. */
const SILENT_MS = 20_000

/**
 * A stranger's page may run, but as if it came from nowhere: it cannot read what lies beside it, such as `.env`, nor is
 * it remembered.
 */
const PAGE_POLICY = 'sandbox allow-scripts allow-forms allow-popups allow-modals'

/**
 * Shows files of this machine's working copies to the embedded browser, which opens no `file:` address. Only who knows
 * a working copy's random name gets anything, and nobody can change a file.
 */
export class FilePageServer {
  /** By their random names. */
  readonly #folders = new Map<string, string>()
  #listening: Promise<Server> | undefined

  /** The address at which the file of a working copy can be seen until the program ends. */
  async getAddress(folder: string, filePath: string): Promise<string> {
    this.#listening ??= this.#listen()
    const server = await this.#listening
    const known = [...this.#folders].find(([, path]) => path === folder)?.[0]
    const name = known ?? randomBytes(16).toString('hex')
    this.#folders.set(name, folder)
    const path = filePath.split('/').map(encodeURIComponent).join('/')
    return `http://${name}.localhost:${(server.address() as AddressInfo).port}/${path}`
  }

  async dispose(): Promise<void> {
    const server = await this.#listening?.catch(() => undefined)
    this.#listening = undefined
    server?.close()
    server?.closeAllConnections()
  }

  #listen(): Promise<Server> {
    const limits = { headersTimeout: SILENT_MS, connectionsCheckingInterval: SILENT_MS }
    const server = createServer(limits, (request, response) => {
      this.#answer(request, response).catch(() => {
        if (response.headersSent) response.destroy()
        else response.writeHead(404).end('Not found')
      })
    })
    server.maxConnections = MAX_CONNECTIONS
    return new Promise((resolve, reject) => {
      server.once('error', reject)
      server.listen(0, '127.0.0.1', () => resolve(server))
    })
  }

  async #answer({ method, url = '/', headers }: IncomingMessage, response: ServerResponse): Promise<void> {
    const folder = this.#folders.get(headers.host?.replace(/\.localhost:\d+$/, '') ?? '')
    if (folder === undefined || (method !== 'GET' && method !== 'HEAD')) {
      response.writeHead(403).end()
      return
    }
    const { pathname } = new URL(url, 'http://localhost')
    const { file, size, isFolder } = await findFile(folder, decodeURIComponent(pathname))
    if (isFolder) {
      // Its page names what lies beside it from within the folder.
      response.writeHead(302, { location: `${pathname}/` }).end()
      return
    }
    const type = MIME_TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream'
    const range = /^bytes=(\d+)-(\d*)$/.exec(headers.range ?? '')
    const start = Number(range?.[1] ?? 0)
    const end = Math.min(Number(range?.[2] || size - 1), size - 1)
    response.writeHead(range ? 206 : 200, {
      'content-type': type,
      'content-length': end - start + 1,
      'accept-ranges': 'bytes',
      ...(range && { 'content-range': `bytes ${start}-${end}/${size}` }),
      // The browser's own viewer of these refuses to run like that, and gives no script a way out.
      ...(type !== 'application/pdf' && { 'content-security-policy': PAGE_POLICY }),
      'x-content-type-options': 'nosniff',
      'cache-control': 'no-cache',
    })
    if (method === 'HEAD' || size === 0) response.end()
    else
      createReadStream(file, { start, end })
        .on('error', () => response.destroy())
        .pipe(response)
  }
}

/** Fails for what is not there, and for what lies outside or is git's own, also by way of a link. */
async function findFile(folder: string, path: string): Promise<{ file: string; size: number; isFolder: boolean }> {
  const root = await realpath(folder)
  const file = await realpath(join(root, path.endsWith('/') ? `${path}index.html` : path))
  const inside = relative(root, file).replaceAll(sep, '/')
  if (!isPathInsideRoot(file, root) || isInsideGitFolder(inside)) throw new Error(`Not served: ${path}`)
  const stats = await stat(file)
  if (!stats.isFile() && !stats.isDirectory()) throw new Error(`Not a file: ${path}`)
  return { file, size: stats.size, isFolder: stats.isDirectory() }
}
