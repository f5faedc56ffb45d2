/**
 * Whether a line between two panels is being dragged, anywhere in the window. Embedded pages let the pointer pass
 * meanwhile, and terminals measure themselves once it is over.
 */
class PanelDragStore {
  readonly #listeners = new Set<() => void>()
  #isDragging = false

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  getSnapshot = (): boolean => this.#isDragging

  setDragging(value: boolean): void {
    if (value === this.#isDragging) return
    this.#isDragging = value
    for (const listener of this.#listeners) listener()
  }
}

export const panelDragStore = new PanelDragStore()
