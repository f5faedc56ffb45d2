import type { FileNode } from '../../stores/files/index.ts'

/** The row in which the name of a new file or folder is typed. */
export interface PendingNewItem {
  isPending: true
  /** Null for the top folder. */
  parentPath: string | null
  type: FileNode['type']
  depth: number
}

export type TreeRow = FileNode | PendingNewItem

export function isPending(row: TreeRow): row is PendingNewItem {
  return 'isPending' in row
}

/** Whether the tree has no row for a path. False while the folders above it are still loading. */
export function isUnlisted(
  path: string,
  files: { nodes: ReadonlyMap<string, FileNode>; loadedPaths: ReadonlySet<string> },
): boolean {
  if (files.nodes.has(path)) return false
  const folder = path.slice(0, Math.max(path.lastIndexOf('/'), 0))
  return folder === '' || files.nodes.has(folder) ? files.loadedPaths.has(folder) : isUnlisted(folder, files)
}

/** Inserts the new item after all visible rows of its folder, or at the very top for the top folder. */
export function withPendingItem(rows: readonly FileNode[], item: PendingNewItem | undefined): readonly TreeRow[] {
  if (!item) return rows
  if (item.parentPath === null) return [item, ...rows]
  const parent = rows.findIndex(({ path }) => path === item.parentPath)
  if (parent === -1) return rows
  const next = rows.findIndex(({ depth }, index) => index > parent && depth <= rows[parent]!.depth)
  const end = next === -1 ? rows.length : next
  return [...rows.slice(0, end), item, ...rows.slice(end)]
}

/** Returns the paths between two rows, in either direction. Undefined if one of them is not visible. */
export function pathsBetween(rows: readonly TreeRow[], from: string, to: string): string[] | undefined {
  const paths = rows.flatMap(row => (isPending(row) ? [] : [row.path]))
  const [start, end] = [paths.indexOf(from), paths.indexOf(to)].toSorted((a, b) => a - b)
  return start === -1 ? undefined : paths.slice(start, end! + 1)
}

/** Leaves out what lies in another of the paths, since a folder stands for everything in it. */
export function outermost(paths: readonly string[]): string[] {
  const folders = new Set(paths)
  return paths.filter(path => !isWithinAny(path.slice(0, Math.max(path.lastIndexOf('/'), 0)), folders))
}

/** Whether a path is one of the others or lies in one. Fast for thousands of them. */
export function isWithinAny(path: string, others: ReadonlySet<string>): boolean {
  for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1))
    if (others.has(path.slice(0, end))) return true
  return false
}

const { compare } = new Intl.Collator()

/** Searches the names, or the paths for a text like "docs/index". Also searches folders that are not expanded. */
export function searchNodes(nodes: ReadonlyMap<string, FileNode>, query: string): FileNode[] {
  const wanted = query.toLowerCase()
  const searched = wanted.includes('/') ? 'path' : 'name'
  const found = [...nodes.values()].filter(node => node[searched].toLowerCase().includes(wanted))
  return found.toSorted((a, b) => compare(a.name, b.name))
}
