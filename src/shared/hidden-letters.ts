/** Only a few flags need such letters, such as that of Scotland. Marks that choose how a letter looks come one at a time. */
const HIDDEN_LETTERS =
  /(\u{1F3F4}[\u{E0020}-\u{E007E}]{3,6}\u{E007F})|[\u{E0000}-\u{E007F}]+|[\uFE00-\uFE0F\u{E0100}-\u{E01EF}]{2,}/gu

/** Leaves out letters that nobody can see, but that models read. */
export function withoutHiddenLetters(text: string): string {
  return text.replaceAll(HIDDEN_LETTERS, '$1')
}
