import { action, observable, runInAction } from 'mobx'

import { snapshotRegistry, viewStateCache } from '../../core/view-state/index.ts'

const KEY = 'typed:prompt'

/** The prompt of a task that does not exist yet. It is kept until it is used, also when the dialog or Tolvan is closed. */
const draft = observable.box('')
/** Prompts of tasks that could not be created, while there was another draft already. */
const unused = observable.array<string>()
/** Prompts of tasks that are being created. If Tolvan ends before an agent has one, it is a draft again. */
const onTheirWay = observable.array<string>()

const write = action((text: string) => draft.set(text))

const putBack = action((text: string) => {
  if (draft.get() === '') write(text)
  else if (text !== '') unused.push(text)
})

export const promptDraft = {
  read: (): string => draft.get(),
  write,

  /** Call this once, when the window starts and its saved state has been loaded. */
  async start(): Promise<void> {
    const saved = await viewStateCache.find<{ texts?: string[] }>(KEY)
    saved?.texts?.forEach(putBack)
    snapshotRegistry.register(KEY, () => ({ texts: [draft.get(), ...unused, ...onTheirWay] }))
  },

  /** Clears the draft when its text is used for a task. Call the returned function with whether an agent got it. */
  handOver(): (isUsed: boolean) => void {
    const text = draft.get()
    runInAction(() => {
      onTheirWay.push(text)
      write(unused.pop() ?? '')
    })
    return action((isUsed: boolean) => {
      onTheirWay.splice(onTheirWay.indexOf(text), 1)
      if (!isUsed) putBack(text)
    })
  },
}
