import { action, observable } from 'mobx'

import { snapshotRegistry, viewStateCache } from '../../core/view-state/index.ts'

const KEY = 'typed:prompt'

/** The prompt of a task that does not exist yet. It is kept until it is used, also when the dialog or Tolvan is closed. */
const draft = observable.box('')

const write = action((text: string) => draft.set(text))

export const promptDraft = {
  read: (): string => draft.get(),
  write,

  /** Call this once, when the window starts and its saved state has been loaded. */
  async start(): Promise<void> {
    const saved = await viewStateCache.find<{ text?: string }>(KEY)
    if (draft.get() === '') write(saved?.text ?? '')
    snapshotRegistry.register(KEY, () => ({ text: draft.get() }))
  },

  /**
   * Clears the draft when its text is used for a task. `takeBack` restores it if the task could not be created, unless
   * a new draft was started.
   */
  handOver(): { takeBack: () => void } {
    const text = draft.get()
    write('')
    return {
      takeBack() {
        if (draft.get() === '') write(text)
      },
    }
  },
}
