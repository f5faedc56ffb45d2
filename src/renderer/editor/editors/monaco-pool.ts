import type { Monaco } from '../../stores/models/index.ts'
import { loadMonaco } from './load-monaco.ts'

export interface EditorAtHand<Editor> {
  monaco: Monaco
  editor: Editor
}

/** An editor that one view uses until it is released. */
export interface Lease<Editor> extends EditorAtHand<Editor> {
  /** It fills its parent element. */
  element: HTMLElement
}

/** Reuses editors, because creating one takes longer than showing another text in it. */
export class MonacoPool<Editor> {
  readonly #make: (monaco: Monaco, element: HTMLElement) => Editor
  readonly #idle: Lease<Editor>[] = []

  constructor(make: (monaco: Monaco, element: HTMLElement) => Editor) {
    this.#make = make
  }

  /** Rejects when the code editor can't be loaded. */
  async lease(): Promise<Lease<Editor>> {
    const monaco = await loadMonaco()
    const idle = this.#idle.pop()
    if (idle) return idle
    const element = document.createElement('div')
    element.className = 'size-full'
    return { monaco, element, editor: this.#make(monaco, element) }
  }

  /** The view must have removed everything that it added to the editor. */
  release(lease: Lease<Editor>): void {
    lease.element.remove()
    this.#idle.push(lease)
  }
}
