import { compareStructural, observable, runInAction } from 'mobx'

import { toast } from '../toast/index.ts'
import { snapshotRegistry, viewStateCache } from '../view-state/index.ts'

const KEY = 'typed:dialogs'
/** Those of things that are gone would otherwise pile up. */
const MAX_DRAFTS = 100

/** What is typed in a dialog. */
export interface Draft {
  /** The dialog starts with the last draft of this name. Those before it are from requests that have failed. */
  name: string
  /** The values of the fields before. */
  initial: object
  typed: object
  /** The fields that are never stored. */
  secrets?: readonly string[]
}

const drafts = observable.array<Draft>([], { deep: false })
/** Drafts that a request is storing, so the next dialog starts without them. */
const onTheirWay = observable.array<Draft>([], { deep: false })

function withoutSecrets({ name, initial, typed, secrets = [] }: Draft): Draft {
  const leaveOut = (values: object) =>
    Object.fromEntries(Object.entries(values).filter(([field]) => !secrets.includes(field)))
  return { name, initial: leaveOut(initial), typed: leaveOut(typed) }
}

export const dialogDrafts = {
  find: (name: string): Draft | undefined => drafts.findLast(draft => draft.name === name),

  /** Replaces an earlier version of the draft. */
  keep(draft: Draft, before?: Draft): void {
    runInAction(() => drafts.replace([...drafts.filter(each => each !== before), draft].slice(-MAX_DRAFTS)))
  },

  forget(draft: Draft | undefined): void {
    if (draft) runInAction(() => drafts.remove(draft))
  },

  /** Hides a draft from the next dialog. Returns a function that ends this, and brings it back if `isUsed` is false. */
  send(draft: Draft): (isUsed: boolean) => void {
    runInAction(() => {
      drafts.remove(draft)
      onTheirWay.push(draft)
    })
    return isUsed =>
      runInAction(() => {
        onTheirWay.remove(draft)
        if (!isUsed) drafts.unshift(draft)
      })
  },

  /** Call this once, when the window starts and its saved state has been loaded. */
  async start(): Promise<void> {
    const saved = await viewStateCache.find<{ drafts: Draft[]; onTheirWay: Draft[] }>(KEY)
    for (const draft of saved?.drafts ?? []) dialogDrafts.keep(draft)
    for (const draft of saved?.onTheirWay ?? []) askFor(draft)
    snapshotRegistry.register(KEY, () => ({
      drafts: drafts.map(withoutSecrets),
      onTheirWay: onTheirWay.map(withoutSecrets),
    }))
  },
}

/**
 * Returns the values with which a dialog starts. A field that has changed elsewhere since it was typed in shows the newer
 * value.
 */
export function applyDraft<T extends object>(initial: T, draft: Draft | undefined): T {
  const before = { ...draft?.initial } as Partial<T>
  const isSame = ([field]: [string, unknown]) => compareStructural(before[field as keyof T], initial[field as keyof T])
  return { ...initial, ...Object.fromEntries(Object.entries(draft?.typed ?? {}).filter(isSame)) }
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
