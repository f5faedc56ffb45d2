import { startHttpService, type ServiceReply, type ServiceRequest } from './http-service.ts'

/** Paths with their contents. Those that end with ".sh" are executable. */
type Files = Record<string, string | Uint8Array>

/**
 * Replaces what GitHub tells everybody about public repositories: their folders and files. Programs find it through the
 * variables in `env`.
 */
export async function startPublicRepositories() {
  const repositories = new Map<string, Map<string, Files>>()
  let limitedUntil = 0

  const refsOf = (owner = '', repo = '') =>
    repositories.get(`${owner}/${repo}`.toLowerCase()) ?? new Map<string, Files>()
  const defaultBranch = (owner?: string, repo?: string) => refsOf(owner, repo).keys().next().value ?? ''
  const filesOf = (owner?: string, repo?: string, ref = '') =>
    refsOf(owner, repo).get(ref === 'HEAD' ? defaultBranch(owner, repo) : ref)

  const respond = ({ path: address }: ServiceRequest): ServiceReply => {
    const { pathname, searchParams } = new URL(address, 'http://github')
    const [first, ...rest] = pathname.slice(1).split('/').map(decodeURIComponent)
    const isLimited = Date.now() < limitedUntil
    if (first !== 'repos') {
      if (isLimited) return { status: 429, text: '429: Too Many Requests' }
      const [repo, ref, ...path] = rest
      const text = filesOf(first, repo, ref)?.[path.join('/')]
      return text === undefined ? { status: 404, text: '404: Not Found' } : { text }
    }
    if (isLimited) {
      const headers = { 'X-RateLimit-Remaining': '0', 'X-RateLimit-Reset': String(Math.ceil(limitedUntil / 1000)) }
      return { status: 403, headers, body: { message: 'API rate limit exceeded for 192.0.2.1.' } }
    }
    const [owner, repo, kind, ...path] = rest
    const found =
      kind === 'contents'
        ? listFolder(filesOf(owner, repo, 'HEAD'), path.filter(Boolean).join('/'), (view, name) =>
            [service.url, owner, repo, view, defaultBranch(owner, repo), name].join('/'),
          )
        : searchParams.has('recursive') && listTree(filesOf(owner, repo, path[1]))
    return found ? { body: found } : { status: 404, body: { message: 'Not Found' } }
  }
  const service = await startHttpService(respond)
  return {
    ...service,
    env: {
      TOLVAN_GITHUB_WEB_URL: service.url,
      TOLVAN_GITHUB_API_URL: service.url,
      TOLVAN_GITHUB_RAW_URL: service.url,
    },
    /** Sets the files of a repository such as "acme/skills", on a branch or in a commit. The first is its default one. */
    put(repository: string, files: Files, ref = 'main') {
      const name = repository.toLowerCase()
      repositories.set(name, new Map([...(repositories.get(name) ?? []), [ref, files]]))
    },
    /** Refuses requests for some seconds, as GitHub does after 60 of them in an hour. */
    limit(seconds: number) {
      limitedUntil = Date.now() + seconds * 1000
    },
  }
}

function listFolder(files: Files = {}, folder: string, pageOf: (view: string, name: string) => string) {
  if (folder in files) return { name: folder, type: 'file' }
  const prefix = folder && `${folder}/`
  const inside = Object.keys(files).filter(path => path.startsWith(prefix))
  if (inside.length === 0) return undefined
  const names = new Map(inside.map(path => path.slice(prefix.length).split('/')).map(([name, ...more]) => [name, more]))
  return [...names].map(([name, more]) => {
    const [type, view] = more.length > 0 ? ['dir', 'tree'] : ['file', 'blob']
    return { name, type, html_url: pageOf(view, prefix + name) }
  })
}

function listTree(files: Files | undefined) {
  const modeOf = (path: string) => (path.endsWith('.sh') ? '100755' : '100644')
  return (
    files && { truncated: false, tree: Object.keys(files).map(path => ({ path, mode: modeOf(path), type: 'blob' })) }
  )
}
