import { execFileSync } from 'node:child_process'
import { chmodSync, cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

type Files = Record<string, string | Buffer>

/** A real repository that is the same on every machine, since the person's own git settings are ignored. */
export class TestRepository {
  readonly path: string

  constructor(path: string) {
    this.path = path
  }

  static create(path: string, ...options: string[]): TestRepository {
    return new TestRepository(path).#prepare('init', '-q', '-b', 'main', ...options)
  }

  static clone(source: string, path: string, ...options: string[]): TestRepository {
    return new TestRepository(path).#prepare('clone', '-q', ...options, source, '.')
  }

  #prepare(...command: string[]): this {
    mkdirSync(this.path, { recursive: true })
    this.git(...command, '--template=')
    // Written into the repository, since the tested code runs git with the machine's settings.
    const file = existsSync(join(this.path, '.git')) ? '.git/config' : 'config'
    const settings = readFileSync(join(this.path, file), 'utf8')
      // A relative path, so that a folder of repositories can be copied.
      .replace(`url = ${dirname(this.path)}/`, 'url = ../')
      .concat('[user]\n\tname = Ada\n\temail = ada@example.com\n[commit]\n\tgpgSign = false\n')
    this.write({ [file]: settings })
    return this
  }

  /** The repository of that name beside this one. */
  beside(name: string): TestRepository {
    return new TestRepository(join(dirname(this.path), name))
  }

  git(...args: string[]): string {
    return execFileSync('git', args, {
      cwd: this.path,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'pipe'],
      env: {
        PATH: process.env.PATH,
        HOME: this.path,
        GIT_CONFIG_GLOBAL: '/dev/null',
        GIT_CONFIG_NOSYSTEM: '1',
        GIT_ALLOW_PROTOCOL: 'file',
      },
    }).trimEnd()
  }

  /** For commands that stop half-way, such as a merge with conflicts. */
  tryGit(...args: string[]): void {
    try {
      this.git(...args)
    } catch {
      // The state after the failure is what the test needs.
    }
  }

  write(files: Files): void {
    for (const [name, content] of Object.entries(files)) {
      mkdirSync(dirname(join(this.path, name)), { recursive: true })
      writeFileSync(join(this.path, name), content)
    }
  }

  /** Returns an empty text for a missing file. */
  read(name: string): string {
    const file = join(this.path, name)
    return existsSync(file) ? readFileSync(file, 'utf8') : ''
  }

  /** Adds a shell script as a git hook. */
  hook(name: string, script: string): void {
    const file = join(this.git('rev-parse', '--git-dir'), 'hooks', name)
    this.write({ [file]: `#!/bin/sh\n${script}\n` })
    chmodSync(join(this.path, file), 0o755)
  }

  /** Commits all changes. */
  commit(message: string, files: Files = {}): void {
    this.write(files)
    this.git('add', '-A')
    this.git('commit', '-q', '--allow-empty', '-m', message)
  }

  /** The messages and changes of commits. */
  log(...range: string[]): string {
    return this.git('log', '--format=%B', '--patch', ...range, '--')
  }

  get head(): string {
    return this.git('rev-parse', 'HEAD')
  }
}

/** Names that could be broken by quoting, patterns, options or separators. */
export const ODD_NAMES = [
  'für später.md',
  '日本語/ファイル.txt',
  '-rf',
  'app/[id]/page.tsx',
  `"it's" $HOME.txt`,
  'a => b.txt',
  'tab\there.txt',
  ':(top)x.txt',
]

const LFS_POINTER = `version https://git-lfs.github.com/spec/v1
oid sha256:4d7a214614ab2935c943f9e0ff69d22eadbb8f32b1258daaa5e2ca24d17e2393
size 12345
`

function diverged(path: string): TestRepository {
  const repository = TestRepository.create(path)
  repository.commit('base', { 'kept.txt': 'one\n', 'both.txt': 'a\nb\nc\n', 'gone.txt': 'x\n' })
  repository.git('checkout', '-q', '-b', 'other')
  repository.git('rm', '-q', 'gone.txt')
  repository.commit('theirs', { 'both.txt': 'a\ntheirs\nc\n', 'new.txt': 'new\n' })
  repository.git('checkout', '-q', 'main')
  repository.commit('ours', { 'both.txt': 'a\nours\nc\n', 'gone.txt': 'x\ny\n' })
  return repository
}

/**
 * States in which people and agents leave their working copies. Each is created in a folder of its own, together with
 * the other repositories that it needs. All but the first contain "kept.txt" with the text "one".
 */
const STATES = {
  'without commits': path => {
    const repository = TestRepository.create(path)
    repository.write({ 'staged.txt': 'a\n' })
    repository.git('add', '-A')
    repository.write({ 'new.txt': 'a\nb\n' })
  },
  'on a commit': path => {
    const repository = TestRepository.create(path)
    repository.commit('first', { 'kept.txt': 'one\n' })
    repository.commit('second')
    repository.git('checkout', '-q', 'HEAD~1')
  },
  'amid a merge': path => diverged(path).tryGit('merge', 'other'),
  'amid a rebase': path => diverged(path).tryGit('rebase', 'other'),
  // Two commits ahead of its "remote", and one behind, which a "colleague" has pushed there.
  'apart from its remote': path => {
    const remote = TestRepository.create(join(path, '../remote'), '--bare')
    const colleague = TestRepository.clone(remote.path, join(path, '../colleague'))
    colleague.commit('first', { 'kept.txt': 'one\n' })
    colleague.git('push', '-q')
    const repository = TestRepository.clone(remote.path, path)
    colleague.commit('theirs', { 'theirs.txt': 'a\n' })
    colleague.git('push', '-q')
    repository.commit('ours', { 'ours.txt': 'a\n' })
    repository.commit('ours too', { 'ours.txt': 'b\n' })
    repository.git('fetch', '-q')
  },
  'with a submodule': path => {
    const module = TestRepository.create(join(path, '../module'))
    module.commit('module', { 'inside.txt': 'a\n' })
    const repository = TestRepository.create(path)
    repository.write({ 'kept.txt': 'one\n' })
    repository.git('submodule', '--quiet', 'add', module.path, 'module')
    repository.commit('first')
    repository.write({ 'module/inside.txt': 'b\n' })
  },
  'with pointers to large files': path => {
    const repository = TestRepository.create(path)
    repository.write({ '.gitattributes': '*.png filter=lfs diff=lfs merge=lfs -text\n' })
    repository.commit('first', { 'kept.txt': 'one\n', 'picture.png': LFS_POINTER })
    repository.write({ 'picture.png': LFS_POINTER.replace('12345', '54321') })
  },
  'with odd names': path => {
    const repository = TestRepository.create(path)
    repository.commit('first', { 'kept.txt': 'one\n', ...Object.fromEntries(ODD_NAMES.map(name => [name, 'a\n'])) })
    repository.write(Object.fromEntries(ODD_NAMES.map(name => [name, 'a\nb\n'])))
  },
  'with long ids': path => {
    const repository = TestRepository.create(path, '--object-format=sha256')
    repository.commit('first', { 'kept.txt': 'one\n' })
    repository.write({ 'kept.txt': 'one\ntwo\n' })
  },
  'in a second worktree': path => {
    const main = TestRepository.create(join(path, '../main'))
    main.commit('first', { 'kept.txt': 'one\n' })
    main.git('worktree', 'add', '-q', '-b', 'feature/x', path)
    new TestRepository(path).write({ 'new.txt': 'a\n' })
  },
  'cloned without its history': path => {
    const source = TestRepository.create(join(path, '../source'))
    source.commit('first', { 'kept.txt': 'zero\n' })
    source.commit('second', { 'kept.txt': 'one\n' })
    TestRepository.clone(`file://${source.path}`, path, '--depth=1')
  },
} satisfies Record<string, (path: string) => void>

export type RepositoryState = keyof typeof STATES
export const REPOSITORY_STATES = Object.keys(STATES) as RepositoryState[]

/**
 * Returns a repository in this state. It is created once for each folder of tests and then copied, since git commands
 * are slow.
 */
export function openRepository(state: RepositoryState, folder: string): TestRepository {
  const original = join(folder, state.replaceAll(' ', '-'))
  if (!existsSync(original)) STATES[state](join(original, 'repository'))
  // A worktree contains its own path, so it can't be copied.
  if (state === 'in a second worktree') return new TestRepository(join(original, 'repository'))
  const copy = mkdtempSync(join(folder, 'copy-'))
  cpSync(original, copy, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true })
  return new TestRepository(join(copy, 'repository'))
}
