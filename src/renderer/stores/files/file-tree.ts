import { makeNode, type FileNode } from './file-node.ts'

/** Of one collator, `compare` is many times as fast as `localeCompare`. */
const { compare } = new Intl.Collator()

/** The files and folders that are known. */
export class FileTree {
  readonly nodes = new Map<string, FileNode>()
  /** The paths of what lies in a folder, the top one being null: folders first, then by name. As of the last `sort`. */
  readonly childIndex = new Map<string | null, readonly string[]>()
  /** The folders of which all is known that lies in them. The top one is "". */
  readonly loadedPaths = new Set<string>()
  /** For each folder whose list has to change, what came into it. */
  readonly #added = new Map<string | null, string[]>()

  /** Returns false for what is known already. */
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

  /** Takes away a file, or a folder with all that lies in it. Returns false for what is not known. */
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

  /** Brings `childIndex` up to date. Returns false when there was nothing to do. */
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

/** The rows of the tree from top to bottom. What lies in a folder shows when the folder is expanded. */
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
