export interface FileNode {
  /** Relative to the workspace's folder, with "/" between names. */
  path: string
  name: string
  /** Null in the top folder. */
  parentPath: string | null
  /** 0 in the top folder. */
  depth: number
  type: 'file' | 'directory'
  isHidden: boolean
  /** What stands behind the last dot of a file's name. */
  extension?: string
  /** Milliseconds since 1970. Unknown for what was only heard of. */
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

/** What tools produce, and other people's code: nobody looks for a file there. */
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

export function isExcluded(path: string): boolean {
  return path.split('/').some(name => EXCLUDED_NAMES.has(name))
}
