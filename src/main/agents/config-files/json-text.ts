import { isDeepStrictEqual } from 'node:util'

import { type Node, parseTree } from 'jsonc-parser'

type JsonObject = Record<string, unknown>

export function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Returns the JSON text with another value. Unchanged parts keep the person's formatting. */
export function updateJson(text: string, value: unknown): string {
  const root = parseTree(text)
  if (!root) return `${JSON.stringify(value, null, 2)}\n`
  const updated = new JsonText(text).render(root, JSON.parse(text), value)
  return text.slice(0, root.offset) + updated + text.slice(root.offset + root.length)
}

class JsonText {
  readonly #text: string
  readonly #lineBreak: string
  readonly #indent: string

  constructor(text: string) {
    this.#text = text
    this.#lineBreak = text.includes('\r\n') ? '\r\n' : '\n'
    this.#indent = /\n([ \t]+)/.exec(text)?.[1] ?? '  '
  }

  /** The text of `node`, which held `old`, with another value. */
  render(node: Node, old: unknown, value: unknown): string {
    if (isDeepStrictEqual(old, value)) return this.#source(node)
    // If a key occurs twice, this node may not be the one from which `old` was read.
    if (node.type === 'object' && isJsonObject(old) && isJsonObject(value)) return this.#renderObject(node, old, value)
    if (node.type === 'array' && Array.isArray(old) && Array.isArray(value)) return this.#renderArray(node, old, value)
    return this.#print(value, this.#indentationAt(node.offset))
  }

  #renderObject(node: Node, old: JsonObject, value: JsonObject): string {
    const kept = new Map<Node, string>()
    for (const property of node.children ?? []) {
      const [name, child] = property.children as [Node, Node]
      const key = name.value as string
      if (!Object.hasOwn(value, key)) continue
      const head = this.#text.slice(property.offset, child.offset)
      kept.set(property, head + this.render(child, old[key], value[key]))
    }
    const added = Object.entries(value).filter(([key]) => !Object.hasOwn(old, key))
    return this.#assemble(node, kept, indentation =>
      added.map(([key, item]) => `${JSON.stringify(key)}: ${this.#print(item, indentation)}`),
    )
  }

  #renderArray(node: Node, old: unknown[], value: unknown[]): string {
    const kept = new Map<Node, string>()
    for (const [i, child] of (node.children ?? []).entries()) {
      if (isDeepStrictEqual(old[i], value[kept.size])) kept.set(child, this.#source(child))
    }
    const added = value.slice(kept.size)
    return this.#assemble(node, kept, indentation => added.map(item => this.#print(item, indentation)))
  }

  /** An object or array with the kept children first, then the new ones in the layout of the last kept one. */
  #assemble(node: Node, kept: Map<Node, string>, printAdded: (indentation?: string) => string[]): string {
    const open = this.#text[node.offset]!
    let result = open
    let space = ''
    let end = node.offset + 1
    for (const child of node.children ?? []) {
      const between = this.#text.slice(end, child.offset)
      end = child.offset + child.length
      const source = kept.get(child)
      if (source === undefined) continue
      space = between.slice(between.trimEnd().length)
      result += (result === open ? space : between) + source
    }
    let closing = this.#text.slice(end, node.offset + node.length)
    if (kept.size === 0) {
      const outer = this.#lineBreak + this.#indentationAt(node.offset)
      space = outer + this.#indent
      closing = outer + closing.at(-1)
    }
    const added = printAdded(/\n([ \t]*)$/.exec(space)?.[1]).map(item => space + item)
    return result + (kept.size > 0 && added.length > 0 ? ',' : '') + added.join() + closing
  }

  /** All on one line where no indentation is given. */
  #print(value: unknown, indentation?: string): string {
    if (indentation === undefined) return JSON.stringify(value)
    return JSON.stringify(value, null, this.#indent).replaceAll('\n', this.#lineBreak + indentation)
  }

  #source(node: Node): string {
    return this.#text.slice(node.offset, node.offset + node.length)
  }

  /** The indentation of the line that contains the offset. */
  #indentationAt(offset: number): string {
    const lineStart = this.#text.lastIndexOf('\n', offset - 1) + 1
    return /^[ \t]*/.exec(this.#text.slice(lineStart, offset))![0]
  }
}
