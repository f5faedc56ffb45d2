import { posix } from 'node:path'

import type { GitService } from '../git/index.ts'

/** What can run of a package. */
interface Package {
  /** The programs that it offers, as a text to compare. */
  programs: string
  /** A folder in which each file is such a program. */
  folder?: string
  scripts: Record<string, string>
}

const NAME = 'package.json'
/** Files that can send npx and its like to another registry, or to a program in the folder. */
const REGISTRIES = ['.npmrc', '.yarnrc', '.yarnrc.yml']

/**
 * The packages in which an agent starts. `npx` and `npm run` look for one there, and in all folders around. `start` is the
 * commit with which a stranger's branch began.
 */
export class Packages {
  readonly #git: GitService
  readonly #start: string
  /** The folder of the agent, and those around it. */
  readonly folders: string[]
  readonly #found = new Map<string, Promise<Package>>()

  constructor(git: GitService, start: string, cwd = '') {
    this.#git = git
    this.#start = start
    const parts = posix.join('/', cwd.replaceAll('\\', '/')).split('/').filter(Boolean)
    this.folders = ['.', ...parts.map((_, index) => parts.slice(0, index + 1).join('/'))]
  }

  isOne(path: string): boolean {
    return this.#isAround(path, [NAME])
  }

  /** Finds a changed file because of which npx could start something else than an MCP server of the person. */
  async findReplacedTool(changes: string[]): Promise<string | undefined> {
    const direct = changes.find(path => /(^|\/)node_modules(\/|$)/i.test(path) || this.#isAround(path, REGISTRIES))
    if (direct !== undefined) return direct
    for (const path of changes.filter(change => this.isOne(change))) {
      const [before, now] = await Promise.all([this.#readBefore(path), this.#read(path)])
      if (before.programs !== now.programs) return path
    }
    for (const folder of this.folders) {
      const { folder: programs } = await this.#read(posix.join(folder, NAME))
      const program = programs && changes.find(path => path.startsWith(`${posix.join(folder, programs, '.')}/`))
      if (program) return program
    }
    return undefined
  }

  async hasSameScripts(path: string): Promise<boolean> {
    const [before, now] = await Promise.all([this.#readBefore(path), this.#read(path)])
    return JSON.stringify(before.scripts) === JSON.stringify(now.scripts)
  }

  /** The commands that "npm run" starts, by name. */
  async readScripts(): Promise<Record<string, string>> {
    const packages = await Promise.all(this.folders.map(folder => this.#read(posix.join(folder, NAME))))
    return Object.assign({}, ...packages.map(({ scripts }) => scripts)) as Record<string, string>
  }

  #isAround(path: string, names: string[]): boolean {
    // Some systems ignore capital letters.
    return names.includes(posix.basename(path).toLowerCase()) && this.folders.includes(posix.dirname(path))
  }

  async #readBefore(path: string): Promise<Package> {
    return parsePackage((await this.#git.getFileAtRef(path, this.#start)) ?? '{}')
  }

  /** A link has no text here, so it always differs from what was there before. */
  #read(path: string): Promise<Package> {
    const found = this.#found.get(path) ?? this.#git.getTexts([path]).then(parsePackage)
    this.#found.set(path, found)
    return found
  }
}

function parsePackage(text: string): Package {
  try {
    const { name, bin, directories, scripts } = JSON.parse(text.replace(/^\uFEFF/, '')) as Record<string, unknown>
    const { bin: folder } = (directories ?? {}) as Record<string, unknown>
    return {
      // A single program has the name of the package.
      programs: JSON.stringify([bin ?? {}, folder, typeof bin === 'string' ? name : '']),
      folder: typeof folder === 'string' ? folder : undefined,
      scripts: (scripts ?? {}) as Record<string, string>,
    }
  } catch {
    return { programs: text, scripts: { '': text } }
  }
}
