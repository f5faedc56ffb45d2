export interface FocusState {
  view: string | null
  /** "agents", "editor" or "diff" for a task. */
  mainPanel: string | null
  /** Set for a task only. */
  focusedRegion: string | null
}

interface Transition {
  view: string | null
  main_panel: string | null
  focused_region: string | null
  trigger: string
}

/** Records where in the window the person is, and reports each move between two places. */
export class FocusTracker {
  #state: FocusState = { view: null, mainPanel: null, focusedRegion: null }
  #isInitialized = false
  #emit: (transition: Transition) => void = () => {}

  /** Sets the first place. Only the first call has an effect. */
  initialize(initial: Partial<FocusState>): void {
    if (this.#isInitialized) return
    this.#isInitialized = true
    this.#state = { ...this.#state, ...initial }
  }

  /** `emit` is called for each move, with the previous place. */
  setTransitionEmitter(emit: (transition: Transition) => void): void {
    this.#emit = emit
  }

  /** Returns the previous place, or null when the place did not change. */
  transition(partial: Partial<FocusState>, trigger: string): { previous: FocusState; changed: true } | null {
    if (!this.#isInitialized) {
      this.initialize(partial)
      return null
    }
    const previous = this.#state
    const next = { ...previous, ...partial }
    if ((Object.keys(next) as (keyof FocusState)[]).every(field => next[field] === previous[field])) return null
    const { view, mainPanel, focusedRegion } = previous
    this.#emit({ view, main_panel: mainPanel, focused_region: focusedRegion, trigger })
    this.#state = next
    return { previous, changed: true }
  }

  getContext(): { active_view: string | null; active_main_panel: string | null; focused_region: string | null } {
    const { view, mainPanel, focusedRegion } = this.#state
    return { active_view: view, active_main_panel: mainPanel, focused_region: focusedRegion }
  }
}

export const focusTracker = new FocusTracker()
