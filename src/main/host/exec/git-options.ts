import { ExecError, type ExecResult } from './types.ts'

/** Installing packages often changes where a project's hooks lie. */
const HOOKS_KNOWN_FOR_MS = 10_000

/** A folder inside a clone can look like a repository of its own, with settings that name programs for git to run. */
const NO_HIDDEN_REPOSITORY = ['-c', 'safe.bareRepository=explicit']
const hooksIn = (folder: string) => ['-c', `core.hooksPath=${folder}`]

/** For a git that only reads. */
export const READING_GIT_OPTIONS: readonly string[] = [...NO_HIDDEN_REPOSITORY, ...hooksIn('/dev/null')]

/**
 * What every git of the program is told, so that no file of a stranger says what it runs.
 *
 * Hooks are the main checkout's: where `core.hooksPath` names a folder of the working copy, as many projects have it,
 * each branch would bring its own.
 */
export class GitOptions {
  readonly #findHooks: (() => Promise<string>) | undefined
  #hooks: { options: Promise<string[]>; until: number } | undefined

  /**
   * `run` runs a git command as it stands, and `resolve` makes the path absolute that it answers. Without a main checkout,
   * git finds its hooks by itself.
   */
  constructor(
    mainCheckout: string | undefined,
    run: (args: string[]) => Promise<ExecResult>,
    resolve: (...paths: string[]) => string,
  ) {
    if (!mainCheckout) return
    this.#findHooks = async () => {
      const { stdout } = await run(['-C', mainCheckout, ...NO_HIDDEN_REPOSITORY, 'rev-parse', '--git-path', 'hooks'])
      return resolve(mainCheckout, stdout.replace(/\r?\n$/, ''))
    }
  }

  async get(): Promise<string[]> {
    if (!this.#findHooks) return NO_HIDDEN_REPOSITORY
    if (!this.#hooks || performance.now() > this.#hooks.until) {
      const options = this.#findHooks().then(
        folder => [...NO_HIDDEN_REPOSITORY, ...hooksIn(folder)],
        (error: unknown) => {
          this.#hooks = undefined
          // There is no repository yet, or it is out of reach.
          if (error instanceof ExecError) return [...READING_GIT_OPTIONS]
          throw error
        },
      )
      this.#hooks = { options, until: performance.now() + HOOKS_KNOWN_FOR_MS }
    }
    return this.#hooks.options
  }
}
