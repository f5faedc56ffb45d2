// The messages between the page and the main process, sent as JSON arrays. The main process sends several at once, each
// in a line of its own.

export type PageMessage =
  /** Id, channel, arguments, and the indexes of the arguments that are `undefined`, which JSON cannot express. */
  | ['invoke', number, string, unknown[], number[]]
  | ['event', string, unknown]
  /** Lanes, and how many characters of each the page has handled. */
  | ['taken', [string, number][]]

export type WindowMessage =
  /** The third element is missing when the answer is `undefined`. */
  | ['answer', number, unknown?]
  | ['failure', number, string]
  /** Lane, channel, data. */
  | ['event', string, string, unknown]
