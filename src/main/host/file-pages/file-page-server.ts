import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join, relative, sep } from 'node:path'

import { filePageHost } from '#shared/file-pages.ts'
import { isInsideGitFolder } from '#shared/git.ts'
import { MIME_TYPES } from '#shared/mime-types.ts'

import { keepConnection, LoopbackServer } from '../../core/loopback-server/index.ts'
import { isPathInsideRoot } from '../fs/index.ts'

/**
 * A page that a stranger wrote may run, but without an origin: it cannot read files beside it, such as `.env`, nor
 * store anything.
 */
const PAGE_POLICY = 'sandbox allow-scripts allow-forms allow-popups allow-modals'

/**
 * Serves files of this machine's working copies to the embedded browser, which cannot open `file:` addresses. An
 * address contains the random name of a working copy, so nobody else can guess it. Files can only be read.
 */
export class FilePageServer {
  /** The served folders, by their random names. */
  readonly #folders = new Map<string, string>()
  readonly #server = new LoopbackServer({
    name: 'FilePageServer',
    answer: (request, response) => this.#answer(request, response),
  })
  #opening: Promise<void> | undefined

  /** The address at which the file of a working copy can be seen until the program ends. */
  async getAddress(folder: string, filePath: string): Promise<string> {
    await (this.#opening ??= this.#server.open())
    const known = [...this.#folders].find(([, path]) => path === folder)?.[0]
    const name = known ?? randomBytes(16).toString('hex')
    this.#folders.set(name, folder)
    const path = filePath.split('/').map(encodeURIComponent).join('/')
    return `http://${filePageHost(name)}:${this.#server.port}/${path}`
  }

  dispose(): void {
    this.#server.dispose()
  }

  async #answer({ method, url = '/', headers, socket }: IncomingMessage, response: ServerResponse): Promise<void> {
    const folder = this.#folders.get(headers.host?.replace(/\.localhost:\d+$/, '') ?? '')
    if (folder === undefined || (method !== 'GET' && method !== 'HEAD')) {
      response.writeHead(403).end()
      return
    }
    keepConnection(socket)
    const found = await findFile(folder, url).catch(() => undefined)
    if (!found) {
      response.writeHead(404).end('Not found')
      return
    }
    const { pathname, file, size, isFolder } = found
    if (isFolder) {
      // Relative addresses in the folder's page need the slash at the end.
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
      // The browser's own PDF viewer does not run with this policy, and lets no script out of the file.
      ...(type !== 'application/pdf' && { 'content-security-policy': PAGE_POLICY }),
      'x-content-type-options': 'nosniff',
      'cache-control': 'no-cache',
      // Other pages must not learn the address from a link that leads to them.
      'referrer-policy': 'no-referrer',
    })
    if (method === 'HEAD' || size === 0) response.end()
    else
      createReadStream(file, { start, end })
        .on('error', () => response.destroy())
        .pipe(response)
  }
}

/** Throws for missing files, and for files outside of the folder or in `.git`, also behind a link. */
async function findFile(
  folder: string,
  url: string,
): Promise<{ pathname: string; file: string; size: number; isFolder: boolean }> {
  const { pathname } = new URL(url, 'http://localhost')
  const path = decodeURIComponent(pathname)
  const root = await realpath(folder)
  const file = await realpath(join(root, path.endsWith('/') ? `${path}index.html` : path))
  const inside = relative(root, file).replaceAll(sep, '/')
  if (!isPathInsideRoot(file, root) || isInsideGitFolder(inside)) throw new Error(`Not served: ${path}`)
  const stats = await stat(file)
  if (!stats.isFile() && !stats.isDirectory()) throw new Error(`Not a file: ${path}`)
  return { pathname, file, size: stats.size, isFolder: stats.isDirectory() }
}
