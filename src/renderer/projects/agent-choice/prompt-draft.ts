import { action, observable, runInAction } from 'mobx'

import type { CreateTaskParams } from '#shared/tasks.ts'

import { snapshotRegistry, viewStateCache } from '../../core/view-state/index.ts'
import { getTaskStore } from '../../stores/app-state/index.ts'

const KEY = 'typed:prompt'

/** The prompt of a task that does not exist yet. */
export interface PromptDraft {
  /** The project for which it was typed. Empty if there was none yet: it then appears in the next dialog. */
  projectId: string
  text: string
}

const makeDraft = ({ projectId, text }: PromptDraft): PromptDraft => observable({ projectId, text })

/**
 * Drafts are kept until they are used, also when the dialog or Tolvan is closed. The last one of a project is shown, and
 * those before it are from tasks that could not be created. An emptied one stays until the next dialog opens, so that no
 * other one appears in its place.
 */
const drafts = observable.array<PromptDraft>([], { deep: false })
/** Prompts of tasks that are being created. If Tolvan ends before an agent has one, it is a draft again. */
const onTheirWay = observable.array<PromptDraft>([], { deep: false })

/** Drafts whose dialog is closing, or gone. A last key that arrives there must not bring a used prompt back. */
const used = new WeakSet<PromptDraft>()

const putBack = action((draft: PromptDraft) => {
  used.delete(draft)
  if (draft.text !== '') drafts.unshift(draft)
})

export const promptDraft = {
  /** Returns the draft that a newly opened dialog shows. */
  open: action((projectId?: string): PromptDraft => {
    drafts.replace(drafts.filter(({ text }) => text !== ''))
    return promptDraft.find(projectId)
  }),

  /** Returns the draft that appears when a project is chosen. It is empty if the project has none. */
  find: (projectId = ''): PromptDraft =>
    drafts.findLast(draft => draft.projectId === projectId) ??
    drafts.findLast(draft => draft.projectId === '') ??
    makeDraft({ projectId, text: '' }),

  /** Changes a draft, and makes it the one that its project shows. */
  change: action((draft: PromptDraft, changes: Partial<PromptDraft>) => {
    if (used.has(draft)) return
    Object.assign(draft, changes)
    drafts.remove(draft)
    drafts.push(draft)
  }),

  /** Call this once, when the window starts and its saved state has been loaded. */
  async start(): Promise<void> {
    // Earlier versions stored only texts.
    const saved = await viewStateCache.find<{ drafts?: PromptDraft[]; texts?: string[] }>(KEY)
    const old = saved?.texts?.map(text => ({ projectId: '', text })) ?? []
    for (const draft of [...old, ...(saved?.drafts ?? [])].toReversed()) putBack(makeDraft(draft))
    snapshotRegistry.register(KEY, () => ({ drafts: [...onTheirWay, ...drafts].filter(({ text }) => text !== '') }))
  },

  /** Takes a draft away while a task is created with its text, and puts it back if no agent got it. */
  async use(draft: PromptDraft, projectId: string, taskId: string, creation: Promise<void>): Promise<void> {
    used.add(draft)
    runInAction(() => {
      draft.projectId = projectId
      drafts.remove(draft)
      onTheirWay.push(draft)
    })
    await creation.catch(() => {})
    runInAction(() => {
      onTheirWay.remove(draft)
      // If the task was created, its agent has the prompt, even if a later step failed.
      if (getTaskStore(projectId, taskId)?.state === 'unregistered') putBack(draft)
    })
  },

  /** The same for a task whose creation is tried again. Its prompt may have been changed or used since. */
  useAgain({ id, projectId, initialConversation }: CreateTaskParams, creation: Promise<void>): void {
    const prompt = initialConversation?.initialPrompt
    const draft = drafts.find(each => each.projectId === projectId && each.text.trim() === prompt)
    if (draft) void promptDraft.use(draft, projectId, id, creation)
  },
}
