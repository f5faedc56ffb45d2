export interface FocusState {
  view: string | null
  /** Of a task: "agents", "editor" or "diff". */
  mainPanel: string | null
  /** Of a task. */
  focusedRegion: string | null
}

interface Transition {
  view: string | null
  main_panel: string | null
  focused_region: string | null
  trigger: string
}

/** Where in the window the person is, and each move between two places. */
export class FocusTracker {
  #state: FocusState = { view: null, mainPanel: null, focusedRegion: null }
  #isInitialized = false
  #emit: (transition: Transition) => void = () => {}

  /** The place at the start; only the first call counts. */
  initialize(initial: Partial<FocusState>): void {
    if (this.#isInitialized) return
    this.#isInitialized = true
    this.#state = { ...this.#state, ...initial }
  }

  /** Hears of each move, with the place that was left. */
  setTransitionEmitter(emit: (transition: Transition) => void): void {
    this.#emit = emit
  }

  /** Returns the place that was left, or null when this was no move. */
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
