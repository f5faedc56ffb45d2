import { makeNode, type FileNode } from './file-node.ts'

/** A shared collator compares many times faster than `localeCompare`. */
const { compare } = new Intl.Collator()

/** All files and folders that have been found. */
export class FileTree {
  readonly nodes = new Map<string, FileNode>()
  /**
   * The paths inside each folder, folders first and then by name. The key of the top folder is null. Updated by `sort`.
   */
  readonly childIndex = new Map<string | null, readonly string[]>()
  /** The folders whose entries have all been read. The top folder is "". */
  readonly loadedPaths = new Set<string>()
  /** The new entries of each folder whose list must be sorted again. */
  readonly #added = new Map<string | null, string[]>()

  /** Returns false if the entry already exists. */
  add(path: string, type: FileNode['type'], mtime?: number): boolean {
    const known = this.nodes.get(path)
    if (known?.type === type) {
      if (mtime !== undefined) known.mtime = mtime
      return false
    }
    if (known) this.remove(path)
    const node = makeNode(path, type, mtime)
    this.nodes.set(path, node)
    this.#changesIn(node.parentPath).push(path)
    return true
  }

  /** Removes a file, or a folder with everything in it. Returns false if it does not exist. */
  remove(path: string): boolean {
    const node = this.nodes.get(path)
    if (!node) return false
    this.#changesIn(node.parentPath)
    const gone = [path]
    for (const each of gone) {
      gone.push(...this.childrenOf(each))
      this.nodes.delete(each)
      this.childIndex.delete(each)
      this.loadedPaths.delete(each)
      this.#added.delete(each)
    }
    return true
  }

  childrenOf(folder: string | null): string[] {
    const paths = new Set([...(this.childIndex.get(folder) ?? []), ...(this.#added.get(folder) ?? [])])
    return [...paths].filter(path => this.nodes.has(path))
  }

  /** Updates `childIndex`. Returns false if nothing has changed. */
  sort(): boolean {
    const folders = [...this.#added.keys()]
    for (const folder of folders) this.childIndex.set(folder, sortedChildPaths(this.childrenOf(folder), this.nodes))
    this.#added.clear()
    return folders.length > 0
  }

  #changesIn(folder: string | null): string[] {
    const added = this.#added.get(folder) ?? []
    this.#added.set(folder, added)
    return added
  }
}

function sortedChildPaths(paths: readonly string[], nodes: ReadonlyMap<string, FileNode>): string[] {
  const children = paths.map(path => nodes.get(path)!)
  const rank = ({ type }: FileNode) => (type === 'directory' ? 0 : 1)
  return children.toSorted((a, b) => rank(a) - rank(b) || compare(a.name, b.name)).map(({ path }) => path)
}

/** Returns the rows of the tree from top to bottom. Entries are included only if their folder is expanded. */
export function buildVisibleRows(
  nodes: ReadonlyMap<string, FileNode>,
  childIndex: ReadonlyMap<string | null, readonly string[]>,
  expandedPaths: ReadonlySet<string>,
): FileNode[] {
  const rows: FileNode[] = []
  const visit = (folder: string | null) => {
    for (const path of childIndex.get(folder) ?? []) {
      const node = nodes.get(path)
      if (!node) continue
      rows.push(node)
      if (expandedPaths.has(path)) visit(path)
    }
  }
  visit(null)
  return rows
}
