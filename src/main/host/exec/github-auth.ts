import type { ExecOptions, ExecResult, IExecutionContext } from './types.ts'

const CODE_HOST = 'github.com'
const BASE_URL = `https://${CODE_HOST}/`

type GetToken = () => Promise<string | null | undefined>

/** Gives git the person's GitHub token, whichever context runs it. Other commands get nothing. */
export class GitHubAuthExecutionContext implements IExecutionContext {
  readonly root?: string
  readonly supportsLocalSpawn: boolean
  readonly execStreaming: IExecutionContext['execStreaming']
  readonly #inner: IExecutionContext
  readonly #getToken: GetToken

  constructor(inner: IExecutionContext, getToken: GetToken) {
    this.#inner = inner
    this.#getToken = getToken
    this.root = inner.root
    this.supportsLocalSpawn = inner.supportsLocalSpawn
    this.execStreaming = inner.execStreaming.bind(inner)
  }

  async exec(command: string, args: string[] = [], options: ExecOptions = {}): Promise<ExecResult> {
    if (command.split(/[\\/]/).at(-1) !== 'git') return this.#inner.exec(command, args, options)
    const auth = await addGitHubAuthConfig(args, this.#getToken)
    return this.#inner.exec(command, auth.args, { ...options, env: { ...options.env, ...auth.env } })
  }

  dispose(): void {
    this.#inner.dispose()
  }
}

export async function addGitHubAuthConfig(
  args: string[],
  getToken: GetToken,
): Promise<{ args: string[]; env: Record<string, string> }> {
  const token = await getToken()
  if (!token) return { args, env: {} }
  const credentials = Buffer.from(`x-access-token:${token}`).toString('base64')
  // Passed in the environment, since everybody on the machine can read the arguments.
  const env = {
    GIT_CONFIG_COUNT: '1',
    GIT_CONFIG_KEY_0: `http.${BASE_URL}.extraHeader`,
    GIT_CONFIG_VALUE_0: `Authorization: Basic ${credentials}`,
  }
  if (!shouldUseHttpRemote(args)) return { args, env }
  // SSH remotes are reached over HTTPS too, since only HTTPS uses the token.
  const sshForms = [`git@${CODE_HOST}:`, `ssh://git@${CODE_HOST}:`, `ssh://git@${CODE_HOST}/`]
  return { args: [...sshForms.flatMap(form => ['-c', `url.${BASE_URL}.insteadOf=${form}`]), ...args], env }
}

/** Commands of git that talk to a remote. */
export function shouldUseHttpRemote([command, subcommand]: string[]): boolean {
  return (
    ['clone', 'fetch', 'pull', 'push', 'ls-remote'].includes(command ?? '') ||
    (command === 'remote' && subcommand === 'show')
  )
}
