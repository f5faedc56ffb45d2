import { z } from 'zod'

import { httpRequest, serviceAddress } from '../../core/http/index.ts'
import { readRateLimit } from '../../integrations/github/index.ts'

export const gitHubPage = () => serviceAddress('TOLVAN_GITHUB_WEB_URL', 'https://github.com')
const gitHubApi = () => serviceAddress('TOLVAN_GITHUB_API_URL', 'https://api.github.com')
const gitHubFiles = () => serviceAddress('TOLVAN_GITHUB_RAW_URL', 'https://raw.githubusercontent.com')

const MAX_REDIRECTS = 5

/** A folder of a public repository. The path of its top is empty. */
export interface RepositoryFolder {
  owner: string
  repo: string
  path: string
}

/** GitHub has nothing at the address. */
export class NotFoundError extends Error {}

/** Without a sign-in. The person's token may not be valid for these repositories, and they are public. */
async function get(address: string): Promise<Response> {
  let next = new URL(address)
  for (let redirects = 0; ; redirects++) {
    const headers = { 'User-Agent': 'tolvan-skills', Accept: 'application/vnd.github.v3+json' }
    const response = await httpRequest(next, { headers, redirect: 'manual' })
    const location = [301, 302].includes(response.status) && response.headers.get('location')
    if (!location) return checked(response, next)
    const { protocol } = next
    next = new URL(location, next)
    if (redirects === MAX_REDIRECTS) throw new Error(`Too many redirects (>${MAX_REDIRECTS}) for ${next.href}`)
    if (next.protocol !== protocol) throw new Error(`${address} leads to ${next.href}, which is not opened`)
  }
}

async function checked(response: Response, address: URL): Promise<Response> {
  const { status, headers } = response
  if (status < 400) return response
  const message = `HTTP ${status} for ${address.href}`
  if (status === 404) throw new NotFoundError(message)
  const refusal = { status, message: await response.text(), headers: Object.fromEntries(headers) }
  throw readRateLimit(refusal) ?? new Error(message)
}

const encodePath = (...parts: string[]) => parts.filter(Boolean).join('/').split('/').map(encodeURIComponent).join('/')

/** The address of a file as it is, without a page around it. By default it is the one of the default branch. */
export function fileAddress({ owner, repo, path }: RepositoryFolder, file: string, ref = 'HEAD'): string {
  return `${gitHubFiles()}/${encodePath(owner, repo, ref, path, file)}`
}

export async function readRepositoryText(folder: RepositoryFolder, file: string, ref?: string): Promise<string> {
  return (await get(fileAddress(folder, file, ref))).text()
}

export async function readRepositoryFile(folder: RepositoryFolder, file: string, ref?: string): Promise<Uint8Array> {
  return new Uint8Array(await (await get(fileAddress(folder, file, ref))).arrayBuffer())
}

const entriesSchema = z.array(z.object({ name: z.string(), type: z.string(), html_url: z.string().nullable() }))

/** Lists the folders in a folder. */
export async function listSubfolders({
  owner,
  repo,
  path,
}: RepositoryFolder): Promise<{ name: string; page: string }[]> {
  const address = `${gitHubApi()}/repos/${encodePath(owner, repo)}/contents/${encodePath(path)}`
  const entries = entriesSchema.safeParse(await (await get(address)).json())
  // A path can also be a file, which is described by an object.
  if (!entries.success) throw new NotFoundError(`${address} does not list a folder`)
  return entries.data.flatMap(({ name, type, html_url }) => (type === 'dir' ? [{ name, page: html_url ?? '' }] : []))
}

const treeSchema = z.object({
  truncated: z.boolean().optional(),
  tree: z.array(z.object({ path: z.string(), mode: z.string() })),
})

export interface RepositoryFile {
  /** Relative to the folder. */
  path: string
  isExecutable: boolean
}

type Tree = z.infer<typeof treeSchema>

const TREE_LIFETIME_MS = 60_000
/** The latest lists of files, by their addresses. */
const trees = new Map<string, { time: number; tree: Promise<Tree> }>()

/** Installing many skills of a repository takes one request for all, since GitHub accepts only 60 in an hour. */
function readTree(address: string): Promise<Tree> {
  const known = trees.get(address)
  if (known && Date.now() - known.time < TREE_LIFETIME_MS) return known.tree
  const tree = get(address).then(async response => treeSchema.parse(await response.json()))
  trees.set(address, { time: Date.now(), tree })
  tree.catch(() => trees.delete(address))
  return tree
}

/** Lists all files in a folder and the folders in it, but no links. */
export async function listFilesBelow(
  { owner, repo, path: folder }: RepositoryFolder,
  ref: string,
): Promise<RepositoryFile[]> {
  const address = `${gitHubApi()}/repos/${encodePath(owner, repo)}/git/trees/${ref}?recursive=1`
  const { tree, truncated } = await readTree(address)
  if (truncated) throw new Error(`${owner}/${repo} has too many files to find those of a skill`)
  return tree.flatMap(({ path, mode }) => {
    const isFile = mode === '100644' || mode === '100755'
    if (!isFile || !path.startsWith(`${folder}/`)) return []
    return [{ path: path.slice(folder.length + 1), isExecutable: mode === '100755' }]
  })
}

/** GitHub refuses the requests of programs that send very many at the same time. */
const PARALLEL_REQUESTS = 10

/** After a failure nothing is started any more, and nothing goes on in the background. */
export async function inParallel<T, R>(items: T[], work: (item: T) => Promise<R>): Promise<R[]> {
  const results: R[] = []
  for (let start = 0; start < items.length; start += PARALLEL_REQUESTS) {
    const running = items.slice(start, start + PARALLEL_REQUESTS).map(work)
    await Promise.allSettled(running)
    results.push(...(await Promise.all(running)))
  }
  return results
}
