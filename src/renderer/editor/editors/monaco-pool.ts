import type { Monaco } from '../models/index.ts'
import { loadMonaco } from './load-monaco.ts'

export interface EditorAtHand<Editor> {
  monaco: Monaco
  editor: Editor
}

/** An editor that a view has for itself until it gives it back. */
export interface Lease<Editor> extends EditorAtHand<Editor> {
  /** It fills whatever it is put into. */
  element: HTMLElement
}

/** Lends out editors: making one takes longer than showing a text in it. */
export class MonacoPool<Editor> {
  readonly #make: (monaco: Monaco, element: HTMLElement) => Editor
  readonly #idle: Lease<Editor>[] = []

  constructor(make: (monaco: Monaco, element: HTMLElement) => Editor) {
    this.#make = make
  }

  /** Fails when the code editor can't be fetched. */
  async lease(): Promise<Lease<Editor>> {
    const monaco = await loadMonaco()
    const idle = this.#idle.pop()
    if (idle) return idle
    const element = document.createElement('div')
    element.className = 'size-full'
    return { monaco, element, editor: this.#make(monaco, element) }
  }

  /** Whoever had it has taken away what they added. */
  release(lease: Lease<Editor>): void {
    lease.element.remove()
    this.#idle.push(lease)
  }
}
