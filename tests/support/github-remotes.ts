import { appendFileSync, chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

import { TestRepository } from './repositories.ts'

/**
 * Bare repositories that git finds at their addresses on github.com, over SSH and HTTPS, with and without a token.
 * Programs need the variables in `env` for this.
 */
export class GitHubRemotes {
  readonly env: { GIT_CONFIG_GLOBAL: string; GIT_CONFIG_NOSYSTEM: string }
  readonly #folder: string
  readonly #owners = new Set<string>()

  constructor(folder: string) {
    this.#folder = join(folder, 'github')
    mkdirSync(this.#folder, { recursive: true })
    const ssh = join(folder, 'github-ssh')
    // The last argument is the command for the host, such as: git-upload-pack 'ada/app.git'. The path can begin with "/".
    const run = `cd '${this.#folder}' && eval "exec $(echo "$command" | sed "s|'/|'|")"`
    writeFileSync(ssh, `#!/bin/sh\nfor command; do :; done\n${run}\n`)
    chmodSync(ssh, 0o755)
    this.env = { GIT_CONFIG_GLOBAL: join(folder, 'github-gitconfig'), GIT_CONFIG_NOSYSTEM: '1' }
    const settings = `[core]\n\tsshCommand = ${ssh}\n[ssh]\n\tvariant = ssh\n`
    writeFileSync(this.env.GIT_CONFIG_GLOBAL, `${settings}[user]\n\tname = Ada\n\temail = ada@example.com\n`)
  }

  add(owner: string, name: string, defaultBranch = 'main'): TestRepository {
    if (!this.#owners.has(owner)) {
      this.#owners.add(owner)
      // The longest rule takes precedence, also over the one by which the program prefers HTTPS.
      const [ssh, https] = [`git@github.com:${owner}/`, `https://github.com/${owner}/`]
      const rule = `[url "${ssh}"]\n\tinsteadOf = ${ssh}\n\tinsteadOf = ${https}\n`
      appendFileSync(this.env.GIT_CONFIG_GLOBAL, rule)
    }
    const repository = TestRepository.create(join(this.#folder, owner, `${name}.git`), '--bare')
    repository.git('symbolic-ref', 'HEAD', `refs/heads/${defaultBranch}`)
    return repository
  }

  /** Both names lead to the repository, as after it was renamed. */
  link(from: string, to: string): void {
    symlinkSync(join(this.#folder, `${from}.git`), join(this.#folder, `${to}.git`))
  }
}
