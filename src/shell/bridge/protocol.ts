// What travels between the page and the main process, as JSON arrays.

export type PageMessage =
  /** Id, channel, arguments, and which of them are `undefined`, which JSON cannot say. */
  | ['invoke', number, string, unknown[], number[]]
  | ['event', string, unknown]
  /** The page has worked off so many characters of a lane. */
  | ['taken', string, number]

export type WindowMessage =
  /** Nothing stands behind the id when the answer is `undefined`. */
  | ['answer', number, unknown?]
  | ['failure', number, string]
  /** Lane, channel, data. */
  | ['event', string, string, unknown]
