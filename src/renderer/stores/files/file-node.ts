export interface FileNode {
  /** Relative to the workspace's folder, with "/" as separator. */
  path: string
  name: string
  /** Null for entries of the top folder. */
  parentPath: string | null
  /** 0 for entries of the top folder. */
  depth: number
  type: 'file' | 'directory'
  isHidden: boolean
  /** The file extension without its dot. */
  extension?: string
  /** Milliseconds since 1970. Missing for files that are only known from a watch event. */
  mtime?: number
}

export function makeNode(path: string, type: FileNode['type'], mtime?: number): FileNode {
  const names = path.split('/')
  const name = names.at(-1)!
  const dot = name.lastIndexOf('.')
  return {
    path,
    name,
    parentPath: names.length > 1 ? path.slice(0, -name.length - 1) : null,
    depth: names.length - 1,
    type,
    isHidden: name.startsWith('.'),
    extension: type === 'file' && dot >= 0 ? name.slice(dot + 1) : undefined,
    mtime,
  }
}

/** Folders with build output or dependencies, in which nobody looks for files. */
const EXCLUDED_NAMES = new Set([
  '.git',
  'dist',
  'build',
  '.next',
  'out',
  '.turbo',
  'coverage',
  '.nyc_output',
  '.cache',
  'tmp',
  'temp',
  '.DS_Store',
  'Thumbs.db',
  '.vscode-test',
  '.idea',
  '__pycache__',
  '.pytest_cache',
  'venv',
  '.venv',
  'target',
  '.terraform',
  '.serverless',
  '.checkouts',
  'checkouts',
  'worktrees',
  '.worktrees',
  '.tolvan',
  'node_modules',
])

/** `exceptions` are folders that are shown in spite of their names. */
export function isExcluded(path: string, exceptions: ReadonlySet<string>): boolean {
  const names = path.split('/')
  return names.some((name, index) => EXCLUDED_NAMES.has(name) && !exceptions.has(names.slice(0, index + 1).join('/')))
}

/** Returns what must be an exception for a path to be shown: itself or folders above it. */
export function neededExceptions(path: string): string[] {
  const names = path.split('/')
  return names.flatMap((name, index) => (EXCLUDED_NAMES.has(name) ? names.slice(0, index + 1).join('/') : []))
}
