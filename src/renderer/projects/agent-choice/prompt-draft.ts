import { action, observable, runInAction } from 'mobx'

import { snapshotRegistry, viewStateCache } from '../../core/view-state/index.ts'

const KEY = 'typed:prompt'

interface Draft {
  /** The project for which it was typed. Empty if there was none yet: it then appears in the next dialog. */
  readonly projectId: string
  readonly text: string
}

/**
 * The prompts of tasks that do not exist yet. They are kept until they are used, also when the dialog or Tolvan is
 * closed. The last one of a project is shown, and those before it are from tasks that could not be created.
 */
const drafts = observable.array<Draft>([], { deep: false })
/** Prompts of tasks that are being created. If Tolvan ends before an agent has one, it is a draft again. */
const onTheirWay = observable.array<Draft>([], { deep: false })

function findShown(projectId: string): Draft | undefined {
  return drafts.findLast(draft => draft.projectId === projectId) ?? drafts.findLast(draft => draft.projectId === '')
}

const putBack = action((draft: Draft) => {
  if (draft.text !== '') drafts.unshift(draft)
})

const write = action((projectId: string, text: string) => {
  const shown = findShown(projectId)
  if (shown) drafts.remove(shown)
  if (text !== '') drafts.push({ projectId, text })
})

export const promptDraft = {
  read: (projectId = ''): string => findShown(projectId)?.text ?? '',

  write: (projectId: string | undefined, text: string): void => write(projectId ?? '', text),

  /** Shows the draft of one project in another one, whose own drafts are kept below it. */
  move: action((from: string | undefined, to: string) => {
    const shown = findShown(from ?? '')
    if (!shown) return
    drafts.remove(shown)
    drafts.push({ projectId: to, text: shown.text })
  }),

  /** Call this once, when the window starts and its saved state has been loaded. */
  async start(): Promise<void> {
    // Earlier versions stored only texts.
    const saved = await viewStateCache.find<{ drafts?: Draft[]; texts?: string[] }>(KEY)
    const old = saved?.texts?.map(text => ({ projectId: '', text })) ?? []
    for (const draft of [...old, ...(saved?.drafts ?? [])].toReversed()) putBack(draft)
    snapshotRegistry.register(KEY, () => ({ drafts: [...onTheirWay, ...drafts] }))
  },

  /** Clears the draft when its text is used for a task. Call the returned function with whether an agent got it. */
  handOver(projectId: string): (isUsed: boolean) => void {
    const draft = { projectId, text: promptDraft.read(projectId) }
    runInAction(() => {
      onTheirWay.push(draft)
      write(projectId, '')
    })
    return action((isUsed: boolean) => {
      onTheirWay.remove(draft)
      if (!isUsed) putBack(draft)
    })
  },
}
