/** What was written for a task that does not stand yet. No slip in a dialog may lose it. */
let draft = ''

export const promptDraft = {
  read: (): string => draft,

  write(text: string): void {
    draft = text
  },

  /** Hands the prompt over to a task. Should there be no task in the end, it comes back, unless a new one was begun. */
  handOver(): { takeBack: () => void } {
    const text = draft
    draft = ''
    return {
      takeBack() {
        draft ||= text
      },
    }
  },
}
