/** The prompt of a task that does not exist yet. It is kept here, so that closing the dialog does not lose it. */
let draft = ''

export const promptDraft = {
  read: (): string => draft,

  write(text: string): void {
    draft = text
  },

  /**
   * Clears the draft when its text is used for a task. `takeBack` restores it if the task could not be created, unless
   * a new draft was started.
   */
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
