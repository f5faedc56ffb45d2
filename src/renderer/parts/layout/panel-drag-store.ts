/**
 * Whether a divider between two panels is being dragged, anywhere in the window. Meanwhile embedded pages ignore the
 * pointer, and terminals delay measuring themselves.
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
