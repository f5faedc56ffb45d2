import { compareStructural, observable, runInAction } from 'mobx'

import { toast } from '../toast/index.ts'
import { snapshotRegistry, viewStateCache } from '../view-state/index.ts'

const KEY = 'typed:dialogs'
/** Those of things that are gone would otherwise pile up. */
const MAX_DRAFTS = 100

/** What is typed in a dialog. */
export interface Draft {
  name: string
  /** The values of the fields before. */
  initial: object
  typed: object
  /** The fields that are never stored. */
  secrets?: readonly string[]
}

const drafts = observable.map<string, Draft>([], { deep: false })
/** Drafts that a request is storing, so the next dialog starts without them. */
const onTheirWay = observable.set<Draft>([], { deep: false })

function withoutSecrets({ name, initial, typed, secrets = [] }: Draft): Draft {
  const leaveOut = (values: object) =>
    Object.fromEntries(Object.entries(values).filter(([field]) => !secrets.includes(field)))
  return { name, initial: leaveOut(initial), typed: leaveOut(typed) }
}

export const dialogDrafts = {
  get: (name: string): Draft | undefined => drafts.get(name),

  keep(draft: Draft): void {
    runInAction(() => {
      drafts.delete(draft.name)
      drafts.set(draft.name, draft)
      const [oldest] = drafts.keys()
      if (drafts.size > MAX_DRAFTS) drafts.delete(oldest!)
    })
  },

  /** Forgets the draft with this name. If one is given, any other one stays. */
  forget(name: string, draft = drafts.get(name)): void {
    if (drafts.get(name) === draft) runInAction(() => drafts.delete(name))
  },

  /** Hides a draft from the next dialog. Returns a function that ends this, and brings it back if `isUsed` is false. */
  send(draft: Draft): (isUsed: boolean) => void {
    dialogDrafts.forget(draft.name, draft)
    runInAction(() => onTheirWay.add(draft))
    return isUsed => {
      runInAction(() => onTheirWay.delete(draft))
      if (!isUsed && !drafts.has(draft.name)) dialogDrafts.keep(draft)
    }
  },

  /**
   * Returns the values with which a dialog starts. A field that has changed elsewhere since it was typed in shows the newer
   * value.
   */
  apply<T extends object>(name: string, initial: T): T {
    const { initial: before = {}, typed = {} } = drafts.get(name) ?? {}
    const isSame = ([field]: [string, unknown]) =>
      compareStructural(before[field as keyof typeof before], initial[field as keyof T])
    return { ...initial, ...Object.fromEntries(Object.entries(typed).filter(isSame)) }
  },

  /** Call this once, when the window starts and its saved state has been loaded. */
  async start(): Promise<void> {
    const saved = await viewStateCache.find<{ drafts: Draft[]; onTheirWay: Draft[] }>(KEY)
    for (const draft of saved?.drafts ?? []) dialogDrafts.keep(draft)
    for (const draft of saved?.onTheirWay ?? []) askFor(draft)
    snapshotRegistry.register(KEY, () => ({
      drafts: [...drafts.values()].map(withoutSecrets),
      onTheirWay: [...onTheirWay].map(withoutSecrets),
    }))
  },
}

/** The window closed before it knew whether the draft was saved, and only the person can see that. */
function askFor(draft: Draft): void {
  const end = dialogDrafts.send(draft)
  const values: unknown[] = Object.values(draft.typed)
  const text = values.find((value): value is string => typeof value === 'string' && value.trim() !== '')
  toast({
    title: 'Text was being saved when the window closed',
    description: `“${text ?? ''}”\nIf it is missing now, get it back and open its dialog again.`,
    variant: 'destructive',
    action: { label: 'Get text back', onClick: () => end(false) },
    onClose: () => end(true),
    isLasting: true,
  })
}
